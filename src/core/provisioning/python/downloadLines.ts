// What the Python programs that download tell, one line each: a mark, then JSON. Whatever else they print isn't for us.

import { jsonIn, type Loose, record } from '../../../base/loose.ts';

const MARK = '__QV_DL__';

/** Stands at the beginning of each of these programs. */
export const TELL_PY = `
import json, sys, urllib.request

CHUNK = 256 * 1024

def tell(**fields):
    print("${MARK}" + json.dumps(fields, ensure_ascii=False), flush=True)

def request(url, headers={}):
    asked = urllib.request.Request(url, headers={"User-Agent": "Quorvane model downloader", **headers})
    return urllib.request.urlopen(asked, timeout=30)
`;

/** Nothing for lines of others. */
export const toldIn = (line: string): Loose | undefined =>
  line.startsWith(MARK) ? record(jsonIn(line.slice(MARK.length))) : undefined;
