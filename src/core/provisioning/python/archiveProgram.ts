// A Python program that fetches a packed model (bzip2, which Node can't read) and puts it in place, whole or not at all.
// Arguments: address, target folder, SHA-256 of the archive or nothing, its size, and perhaps the files to keep, with
// theirs. What a broken connection leaves is gone on with next time, from whichever address.

import { TELL_PY } from './downloadLines.ts';

/**
 * The download goes to ".part", unpacking to ".tmp", and the former model waits in ".old" during
 * the renames. With 50 bytes held, "bytes=50-" is asked for; a reply whose Content-Range doesn't
 * start there begins again at 0. Refused, a broken archive and status 416 delete ".part", because
 * going on would fail again, while other errors keep it. Names and kinds of all entries are
 * checked before the first is extracted, and the renames come after the last check. ".part" goes
 * last. String.raw lets the backslashes reach Python as written.
 */
export const ARCHIVE_DOWNLOAD_PY = String.raw`${TELL_PY}
import errno, hashlib, os, shutil, tarfile, time

url, target, digest, size = sys.argv[1], sys.argv[2], sys.argv[3].lower(), int(sys.argv[4] or 0)
keep = json.loads(sys.argv[5]) if len(sys.argv) > 5 and sys.argv[5] else None
part, fresh, old = target + ".part", target + ".tmp", target + ".old"

class Refused(Exception):
    """What came isn't what was promised: going on with it is of no use."""

def digest_of(path):
    with open(path, "rb") as file:
        return hashlib.file_digest(file, "sha256").hexdigest() if hasattr(hashlib, "file_digest") else slow_digest(file)

def slow_digest(file):
    sha = hashlib.sha256()
    while chunk := file.read(CHUNK):
        sha.update(chunk)
    return sha.hexdigest()

def check_room(bytes):
    """A disk that is filled to its end fails whatever else is saved."""
    disk = shutil.disk_usage(os.path.dirname(part))
    if disk.total and disk.free < bytes + 64 * 1024 * 1024:
        raise OSError(errno.ENOSPC, os.strerror(errno.ENOSPC))

def fetch():
    held = os.path.getsize(part) if os.path.exists(part) else 0
    if size and held == size:
        return
    if size and held > size:
        held = 0
    with request(url, {"Range": "bytes=%d-" % held} if held else {}) as response:
        if held and not (response.headers.get("Content-Range") or "").startswith("bytes %d-" % held):
            held = 0
        length = int(response.headers.get("Content-Length") or 0)
        total = held + length if length else size
        if size and total != size:
            raise ValueError("another file: %d/%d" % (total, size))
        check_room(total - held)
        told = 0
        with open(part, "r+b" if held else "wb") as file:
            file.seek(held)
            while chunk := response.read(CHUNK):
                file.write(chunk)
                held += len(chunk)
                if total and held > total:
                    raise Refused("longer than promised")
                if time.monotonic() - told >= 0.5:
                    told = time.monotonic()
                    tell(phase="downloading", bytes=held, totalBytes=total)
    if total and held != total:
        raise ConnectionError("connection closed: incomplete %d/%d" % (held, total))
    tell(phase="downloading", bytes=held, totalBytes=total)

def unpack():
    with tarfile.open(part, "r:bz2") as archive:
        entries = archive.getmembers()
        for entry in entries:
            name = entry.name.replace("\\", "/")
            if name.startswith("/") or ".." in name.split("/") or not (entry.isfile() or entry.isdir()):
                raise Refused("unsafe archive entry: " + entry.name)
        if keep is not None:
            entries = [entry for entry in entries if entry.isfile() and os.path.basename(entry.name) in keep]
        check_room(sum(entry.size for entry in entries))
        safely = {"filter": "data"} if hasattr(tarfile, "data_filter") else {}
        archive.extractall(fresh, members=entries, **safely)
    visible = [name for name in os.listdir(fresh) if not name.startswith(".")]
    alone = os.path.join(fresh, visible[0]) if len(visible) == 1 else ""
    root = alone if os.path.isdir(alone) else fresh
    for name, wanted in (keep or {}).items():
        path = os.path.join(root, name)
        if not os.path.isfile(path):
            raise Refused("archive missing file: " + name)
        if wanted and digest_of(path) != wanted.lower():
            raise Refused("checksum mismatch: " + name)
    return root

def put_in_place(root):
    shutil.rmtree(old, ignore_errors=True)
    if os.path.exists(target):
        os.rename(target, old)
    os.rename(root, target)
    shutil.rmtree(old, ignore_errors=True)
    os.remove(part)

try:
    os.makedirs(os.path.dirname(target), exist_ok=True)
    fetch()
    tell(phase="installing")
    found = digest_of(part)
    if digest and found != digest:
        raise Refused("checksum mismatch: " + found)
    shutil.rmtree(fresh, ignore_errors=True)
    bytes_held = os.path.getsize(part)
    put_in_place(unpack())
    tell(phase="done", bytes=bytes_held, totalBytes=bytes_held)
except Exception as error:
    is_useless = isinstance(error, (Refused, tarfile.TarError, EOFError)) or getattr(error, "code", 0) == 416
    if is_useless and os.path.exists(part):
        os.remove(part)
    tell(phase="error", line=str(error) or type(error).__name__, isUseless=is_useless)
    sys.exit(1)
finally:
    shutil.rmtree(fresh, ignore_errors=True)
`;
