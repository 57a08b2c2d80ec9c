// A network camera that follows a script, on this machine.

#pragma once

#include <map>
#include <mutex>
#include <set>

#include "tests/media/capture/rtsp/RtpPackets.h"
#include "tests/platform/TcpServer.h"

struct ScriptedCamera {
  std::string description =
      "v=0\r\ns=Front door\r\nm=audio 0 RTP/AVP 0\r\na=control:sound\r\nm=video 0 RTP/AVP 96\r\n"
      "a=rtpmap:96 H264/90000\r\na=fmtp:96 packetization-mode=1;sprop-parameter-sets=aM4PyA==\r\n"
      "a=framerate:25\r\na=control:pictures\r\n";
  std::map<std::string, std::string> refusals;  // by method: "461 Unsupported Transport"
  std::string challenge;                        // who has no login gets it
  bool refusesLogins = false;
  std::set<std::string> ignored;      // methods that it never answers
  std::string sessionTimeOut = "60";  // seconds
  std::vector<std::string> packets;   // sent when it plays
  bool losesDatagrams = false;
  bool diesAfterPackets = false;

  std::string Url(const std::string& login = "") const {
    return "rtsp://" + login + "127.0.0.1:" + std::to_string(server.port) + "/door";
  }
  std::string TakeRequests() {  // "OPTIONS DESCRIBE "
    const std::lock_guard guard(lock);
    return std::exchange(requests, "");
  }
  std::string LastRequest() {
    const std::lock_guard guard(lock);
    return lastRequest;
  }

 private:
  static std::string Value(const std::string& request, const std::string& name) {
    const std::size_t at = request.find(name);
    if (at == request.npos) return "";
    const std::size_t begin = at + name.size();
    return request.substr(begin, request.find_first_of("\r-", begin) - begin);
  }

  void Serve(int client) {
    std::string input;
    char buffer[4096];
    for (ssize_t count; (count = recv(client, buffer, sizeof buffer, 0)) > 0;) {
      input.append(buffer, std::size_t(count));
      for (std::size_t end; (end = input.find("\r\n\r\n")) != input.npos; input.erase(0, end + 4))
        if (!Answer(client, input.substr(0, end + 2))) return;
    }
  }

  bool Answer(int client, const std::string& request) {
    const std::string method = request.substr(0, request.find(' '));
    {
      const std::lock_guard guard(lock);
      requests += method + " ";
      lastRequest = request;
    }
    const bool isTcp = request.find("RTP/AVP/TCP") != request.npos;
    if (method == "SETUP") clientPort = isTcp ? 0 : std::stoi(Value(request, "client_port="));
    const int number = std::stoi(Value(request, "CSeq: "));
    const std::string late = "RTSP/1.0 500 Late\r\nCSeq: " + std::to_string(number - 1) + "\r\n\r\n";
    std::string status = "200 OK", body, headers = "CSeq: " + std::to_string(number) + "\r\n";
    if (ignored.contains(method)) return true;
    if (!challenge.empty() && (refusesLogins || request.find("Authorization: ") == request.npos)) {
      status = "401 Unauthorized";
      headers += "WWW-Authenticate: " + challenge + "\r\n";
    } else if (refusals.contains(method) && !isTcp) {
      status = refusals[method];
    }
    if (method == "OPTIONS") headers += "Public: DESCRIBE, SETUP, PLAY, GET_PARAMETER\r\n";
    if (method == "SETUP") headers += "Session: 42;timeout=" + sessionTimeOut + "\r\n";
    if (method == "DESCRIBE" && status == "200 OK") body = description;
    headers += "Content-Length: " + std::to_string(body.size()) + "\r\n\r\n";
    TcpServer::Write(client, late + "RTSP/1.0 " + status + "\r\n" + headers + body);
    if (method != "PLAY" || status != "200 OK") return true;
    for (const std::string& packet : packets) Send(client, packet);
    return !diesAfterPackets;
  }

  void Send(int client, const std::string& packet) {
    if (clientPort == 0) {
      TcpServer::Write(client, RtpBytes({'$', 0, int(packet.size() >> 8), int(packet.size())}) + packet);
    } else if (!losesDatagrams) {
      const int datagrams = socket(AF_INET, SOCK_DGRAM, 0);
      const sockaddr_in address{AF_INET, htons(std::uint16_t(clientPort)), {htonl(INADDR_LOOPBACK)}, {}};
      (void)!sendto(datagrams, packet.data(), packet.size(), 0, reinterpret_cast<const sockaddr*>(&address),
                    sizeof address);
      close(datagrams);
    }
  }

  std::mutex lock;  // guards what follows
  std::string requests, lastRequest;
  int clientPort = 0;  // of the server's thread

  TcpServer server{[this](int client) { Serve(client); }};
};
