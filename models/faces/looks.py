"""What people look like, and how good a picture of a face is."""

import numpy as np

from faces.published import read_weights
from knet import Network, planes_first

FACE_MIDDLE = np.array([122.782, 117.001, 104.298])  # which the published networks take away


def dense_features(net, x, w):
    """What the networks for points and for expressions see in a face of 112 x 112 pixels."""
    for block in range(4):
        name = f"dense{block}/conv"
        if block == 0:
            x = net.tensorflow_convolution(x, planes_first(w[name + "0/filters"]), w[name + "0/bias"], stride=2)
        else:
            x = net.separable(x, w, name + "0", stride=2)
        x = net.relu(x)
        parts = [x]
        for i in (1, 2, 3):
            parts.append(net.separable(x, w, f"{name}{i}"))
            x = net.relu(net.sum(*parts))
    return net.mean(x)


def expressions(net, x, face_api):
    """The probabilities of neutral, happy, sad, angry, fearful, disgusted and surprised."""
    w = read_weights(face_api / "model", "face_expression")
    return net.change("Softmax", net.inner_product(dense_features(net, x, w), w["fc/weights"].T, w["fc/bias"]), -1)


def emotions(face_api):
    net = Network(1, 3, 128, 128)
    x = expressions(net, net.scale(net.middle(0, 112), np.ones(3), -FACE_MIDDLE / 255), face_api)
    neutral, happy, sad, angry, fearful, disgusted, surprised = np.eye(7)
    contemptuous = np.zeros(7)  # isn't known
    net.inner_product(x, np.stack([neutral, angry, contemptuous, disgusted, fearful, happy, sad, surprised]))
    return net.record()


def genders(net, x, face_api):
    """Scores of male and female, out of a face of 112 x 112 pixels."""
    w = read_weights(face_api / "model", "age_gender")

    def reduction(x, name, inside):
        y = net.separable(inside, w, f"{name}/separable_conv0")
        y = net.separable(net.relu(y), w, f"{name}/separable_conv1")
        expansion = f"{name}/expansion_conv/"
        x = net.convolution(x, planes_first(w[expansion + "filters"]), w[expansion + "bias"], stride=2)
        return net.sum(net.maximum(y, 3, 2), x)

    weights, bias = planes_first(w["entry_flow/conv_in/filters"]), w["entry_flow/conv_in/bias"]
    x = net.relu(net.tensorflow_convolution(x, weights, bias, stride=2))
    x = reduction(x, "entry_flow/reduction_block_0", x)
    x = reduction(x, "entry_flow/reduction_block_1", net.relu(x))
    for block in (0, 1):
        y = x
        for i in range(3):
            y = net.separable(net.relu(y), w, f"middle_flow/main_block_{block}/separable_conv{i}")
        x = net.sum(x, y)
    x = reduction(x, "exit_flow/reduction_block", net.relu(x))
    x = net.mean(net.relu(net.separable(x, w, "exit_flow/separable_conv")))
    return net.inner_product(x, w["fc/gender/weights"].T, w["fc/gender/bias"])


def trained(net, x, path):
    """A network that training/train.py has made: probabilities."""
    *looks, inner, inner_bias, last, last_bias = np.load(path).values()
    for weights, bias in zip(looks[::2], looks[1::2]):
        x = net.relu(net.convolution(x, weights, bias, stride=2, pad=1))
    return net.change("Sigmoid", net.inner_product(net.relu(net.inner_product(x, inner, inner_bias)), last, last_bias))


def first_eye(net, path):
    """How far the eye to the left is closed, by the network for blinks, which sees it larger."""
    rows, columns = (43, 70), (28, 55)  # eyes and mouth are always at one place
    x = net.slice(net.slice(0, 2, *rows), 3, *columns)
    return net.slice(trained(net, net.resized(x, 20, 9), path), 1, 0, 1)


# Of each look that the engine asks for: the score that is neither yes nor no, and how far from it a certain one is.
LOOKS = dict(open_mouth=(-0.11, 9.8852), mustache=(-3.19, 0), beard=(1, 0), hat=(-3.52, 0), glasses=(-2.53, 17.9248),
             dark_glasses=(-3.74, 15.6179), smile=(0.09, 9.4428), blink=(4.21, -8.172099), gender=(-0.12, 0))


def attributes(face_api, training=None):
    """Gender and smile; with the results of a training also glasses, open mouths and blinks. What isn't known gets the
    middle of its scores, which the engine takes for unknown."""
    net = Network(1, 3, 160, 128)
    x = net.convolution(net.middle(0, 112), np.eye(3)[::-1, :, None, None] * 128 / 255, (127.5 - FACE_MIDDLE) / 255)
    seen, places = [genders(net, x, face_api), expressions(net, x, face_api)], dict(smile=3)
    if training:
        seen += [trained(net, 0, training / "looks.npz"), first_eye(net, training / "blink.npz")]
        places |= dict(open_mouth=9, glasses=10, dark_glasses=11, blink=13)
    x = net.concat(*seen)
    middles, weights = np.array([middle for middle, _ in LOOKS.values()]), np.zeros((len(LOOKS), net.shapes[x][1]))
    weights[list(LOOKS).index("gender"), :2] = 1, -1  # male, female
    for look, place in places.items():
        row, reach = list(LOOKS).index(look), LOOKS[look][1]
        weights[row, place] = 2 * reach
        middles[row] -= reach
    net.inner_product(x, weights, middles)
    return net.record()


def flaws(net, x):
    """Noise, bad light and blur: calculated, not trained. Each limit lies where the template begins to lose the person.

    Details of up to 5 pixels, against those of up to 11, tell of blur (below 0.36, as after a Gaussian one of 2 pixels)
    and of noise (above 2, as from a deviation of 30 grey levels).
    """
    size = 11

    def box(side):  # a mean
        return np.pad(np.full((side, side), side**-2.0), (size - side) // 2)

    fine, coarse, level = box(1) - box(5), box(5) - box(11), box(1)
    kernels = np.stack([fine, -fine, coarse, -coarse, level, -level])
    too_bright, too_dark = 0.6, -0.8  # of -1 to 1
    gray = np.array([0.114, 0.587, 0.299])  # blue comes first
    x = net.middle(x, 64)  # without hair and background
    x = net.convolution(x, kernels[:, None] * gray[:, None, None], np.array([0, 0, 0, 0, -too_bright, too_dark]))
    noise, light, blur = [100, 100, -200, -200, 0, 0], [0, 0, 0, 0, 44, 150], [-1500, -1500, 540, 540, 0, 0]
    x = net.inner_product(net.mean(net.relu(x)), np.array([noise, light, blur]), np.array([0, -15, 1]))
    return net.change("Sigmoid", x)


def quality(training=None):
    """What is wrong with a picture: a mask, something else before the face, the pose; then noise, light and blur. Without
    the results of a training it holds the first three against nobody."""
    net = Network(1, 3, 96, 96)
    seen = flaws(net, 0)
    if training:
        covers = trained(net, 0, training / "covers.npz")
    else:
        covers = net.scale(seen, np.zeros(3), np.zeros(3))
    net.inner_product(net.concat(covers, seen), np.eye(6))
    return net.record()
