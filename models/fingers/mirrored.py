"""The network that finds minutiae once more, for prints in a mirror: two that learned apart err at other places."""

from fingers import learning, minutiae


class Lesson(minutiae.Lesson):
    name, rate, seed = "mirrored", 2e-3, 100

    def network(self):
        """Begins with what the other one has learned."""
        return minutiae.learned(self.work / "minutiae.pt")


if __name__ == "__main__":
    learning.run(Lesson)
