// A Python program that fetches the models which the package openwakeword names but doesn't bring. Arguments: the folder
// with the package, and a JSON list of what to put before the addresses, in the order to try.

import { TELL_PY } from './downloadLines.ts';

/**
 * String.raw keeps the backslashes for Python, as in \s and \x08. The program uses sys, json,
 * request, CHUNK and tell without defining them, so TELL_PY must stay in front. A download grows
 * in a .part file and gets its real name only after its length and first bytes are checked, so a
 * broken one is never taken for a model on the next run. Each .tflite address also yields an .onnx
 * one, and duplicates go without changing the order. Models already there are skipped but still
 * count in index and total. A failure is told as a line, then the exit code is 1.
 */
export const OPENWAKEWORD_DOWNLOAD_PY = String.raw`${TELL_PY}
import os, re
from urllib.parse import urlparse

package, prefixes = os.path.join(sys.argv[1], "openwakeword"), json.loads(sys.argv[2])

def looks_valid(path, name):
    if not os.path.isfile(path) or os.path.getsize(path) < 1024:
        return False
    with open(path, "rb") as file:
        start = file.read(8)
    if name.endswith(".tflite"):
        return start[4:8] == b"TFL3"
    return start[:1] == b"\x08" if name.endswith(".onnx") else True

def fetch(url, path):
    part, held = path + ".part", 0
    with request(url) as response, open(part, "wb") as file:
        length = int(response.headers.get("Content-Length") or 0)
        while chunk := response.read(CHUNK):
            file.write(chunk)
            held += len(chunk)
    if length and held != length:
        raise ConnectionError("incomplete %d/%d" % (held, length))
    if not looks_valid(part, path):
        raise ValueError("not a model file")
    os.replace(part, path)

def fetch_from_any(url, path):
    failures = []
    for prefix in prefixes:
        try:
            return fetch(prefix + url, path)
        except Exception as error:
            failures.append("%s: %s" % (urlparse(prefix + url).hostname, str(error)[:120]))
    raise ConnectionError(os.path.basename(path) + " " + "; ".join(failures))

try:
    with open(os.path.join(package, "__init__.py"), encoding="utf-8") as file:
        named = re.findall(r"""download_url["']\s*:\s*["'](https?://[^"']+)["']""", file.read())
    urls = list(dict.fromkeys(each for url in named for each in (url, url.replace(".tflite", ".onnx"))))
    if not urls:
        raise ValueError("model list not found in openwakeword/__init__.py")
    folder = os.path.join(package, "resources", "models")
    os.makedirs(folder, exist_ok=True)
    for index, url in enumerate(urls, 1):
        path = os.path.join(folder, url.rsplit("/", 1)[-1])
        if looks_valid(path, path):
            continue
        tell(phase="downloading", index=index, total=len(urls), name=os.path.basename(path))
        fetch_from_any(url, path)
    tell(phase="done", total=len(urls))
except Exception as error:
    tell(phase="error", line=str(error)[:300])
    sys.exit(1)
`;
