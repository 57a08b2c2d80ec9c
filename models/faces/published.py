"""Reads networks that others have published, for TensorFlow.js and for TensorFlow Lite."""

import base64
import json
import struct
from dataclasses import dataclass

import numpy as np

# ---- TensorFlow.js ----


def read_tensors(entries, data):
    """By their names."""
    offset, tensors = 0, {}
    for entry in entries:
        quantization = entry.get("quantization", {})
        count = int(np.prod(entry["shape"]))
        values = np.frombuffer(data, quantization.get("dtype", entry["dtype"]), count, offset)
        offset += values.nbytes
        if "scale" in quantization:
            values = values * np.float32(quantization["scale"]) + np.float32(quantization["min"])
        tensors[entry["name"]] = values.astype(entry["dtype"]).reshape(entry["shape"])
    return tensors


def read_weights(folder, name):
    """Those of a network whose layers are written down elsewhere."""
    manifest = json.loads((folder / f"{name}_model-weights_manifest.json").read_text())
    return read_tensors(manifest[0]["weights"], (folder / f"{name}_model.bin").read_bytes())


class Graph:
    """A network with its layers, here nodes, in the order in which they are calculated."""

    def __init__(self, path):
        model = json.loads(path.read_text())
        self.constants = read_tensors(model["weightsManifest"][0]["weights"], path.with_suffix(".bin").read_bytes())
        self.nodes, known = [], set(self.constants)
        pending = [node for node in model["modelTopology"]["node"] if node["op"] != "Const"]
        while pending:
            node = pending.pop(0)
            if known.issuperset(self.inputs(node)):
                known.add(node["name"])
                self.nodes.append(node)
            else:
                pending.append(node)

    @staticmethod
    def inputs(node):
        return [name.split(":")[0] for name in node.get("input", [])]

    @staticmethod
    def texts(node, name):  # of an attribute, which has them in base 64
        value = node.get("attr", {}).get(name, {"list": {}})
        texts = value["list"].get("s", []) if "list" in value else [value["s"]]
        return [base64.b64decode(text).decode() for text in texts]


# ---- TensorFlow Lite ----


class Table:
    """Of a FlatBuffers file. Fields go by their numbers in the schema."""

    def __init__(self, data, place):
        self.data, self.place = data, place

    def number(self, place, form="<I"):
        return struct.unpack_from(form, self.data, place)[0]

    def target(self, place):
        return place + self.number(place)

    def field(self, index):
        entries = self.place - self.number(self.place, "<i")
        offset = self.number(entries + 4 + 2 * index, "<H") if 4 + 2 * index < self.number(entries, "<H") else 0
        return self.place + offset if offset else None

    def value(self, index, form="<I", missing=0):
        place = self.field(index)
        return self.number(place, form) if place else missing

    def table(self, index):
        return Table(self.data, self.target(self.field(index)))

    def tables(self, index):
        start = self.target(self.field(index))
        return [Table(self.data, self.target(start + 4 + 4 * i)) for i in range(self.number(start))]

    def array(self, index, dtype):
        if self.field(index) is None:
            return np.zeros(0, dtype)
        start = self.target(self.field(index))
        return np.frombuffer(self.data, dtype, self.number(start), start + 4)


@dataclass
class Operation:
    kind: str  # none: it matters to nobody here
    inputs: list  # these are places of tensors
    output: int
    stride: int


KINDS = {0: "sum", 1: "mean", 3: "convolution", 4: "depthwise", 6: "as floats", 14: "sigmoid", 18: "product",
         19: "relu", 23: "twice as large", 32: "transposed", 117: "hard swish"}


def read_tflite(path):
    """The constant tensors by their names and by their places, and the operations."""
    data = path.read_bytes()
    model = Table(data, struct.unpack_from("<I", data)[0])
    graph, buffers, tensors, operations = model.tables(2)[0], model.tables(4), {}, []
    for place, tensor in enumerate(graph.tables(0)):
        values, form = buffers[tensor.value(2)].array(0, "u1"), {0: "<f4", 1: "<f2"}.get(tensor.value(1, "b"))
        if len(values) and form:
            name = tensor.array(3, "u1").tobytes().decode()
            tensors[name] = tensors[place] = values.view(form).astype(np.float32).reshape(tensor.array(0, "<i4"))
    codes = [max(code.value(0, "b"), code.value(3)) for code in model.tables(1)]
    for table in graph.tables(3):
        kind, inputs, output = KINDS.get(codes[table.value(0)]), table.array(1, "<i4"), table.array(2, "<i4")[0]
        stride = table.table(4).value(1, missing=1) if kind in ("convolution", "depthwise") else 1
        if kind == "as floats":
            tensors[output] = tensors[inputs[0]]
        else:
            operations.append(Operation(kind, inputs, output, stride))
    return tensors, operations
