/*
 * Feeds handmade tar and zip archives to the two extractors and prints what happens; nothing is
 * asserted, so the output has to be read. Each tar run unpacks into a fresh folder beside a file
 * with known text, then lists what arrived inside and what lies outside. The zip part changes the
 * declared size of one large entry and prints the result, the time and the growth in memory.
 */
import { mkdtempSync, writeFileSync, readFileSync, existsSync, readdirSync, lstatSync } from 'node:fs';
import { join } from 'node:path';
import { tmpdir } from 'node:os';
import { Readable } from 'node:stream';
import { Header } from 'tar';
import AdmZip from 'adm-zip';
import { extractTarSafely, extractZipSafely } from '/work/main/src/base/files/archive.ts';
/**
 * One tar entry: a header block of 512 bytes, then the body filled up to whole blocks. "EVIL"
 * gives 1024 bytes, an empty body only the header. The size counts characters, so bodies must be
 * ASCII.
 */
const head = (o: any, body = '') => { const h = new Header({ mode: 0o644, uid:0, gid:0, mtime: new Date(), size: body.length, ...o }); const b = Buffer.alloc(512); h.encode(b); const data = Buffer.alloc(Math.ceil(body.length/512)*512); data.write(body); return Buffer.concat([b, data]); };
async function run(name: string, parts: Buffer[], opts = {}) {
  const top = mkdtempSync(join(tmpdir(), 'aud-')); writeFileSync(join(top, 'secret.txt'), 'SECRET');
  const cwd = join(top, 'out'); (await import('node:fs')).mkdirSync(cwd);
  const unsafe: string[] = [];
  // The 1024 zero bytes end the archive. Only with `collect` is there a callback that gathers
  // refused entries.
  try { await extractTarSafely(Readable.from([Buffer.concat([...parts, Buffer.alloc(1024)])]), { cwd, links: 'inside', ...opts, ...((opts as any).collect && { onUnsafe: (p: string, e: Error) => unsafe.push(p + ': ' + e.message) }) }); console.log(name, 'OK', unsafe); }
  catch (e) { console.log(name, 'THREW', (e as Error).message, unsafe); }
  // Links are looked at, not followed. A link count above 1 shows a file that shares its content
  // with another name.
  for (const n of readdirSync(cwd, { recursive: true }) as string[]) { const p = join(cwd, n); const s = lstatSync(p); console.log('   ', n, s.isSymbolicLink() ? 'link' : s.isFile() ? JSON.stringify(readFileSync(p, 'utf8')) + ' nlink ' + s.nlink : 'dir'); }
  console.log('    outside:', readdirSync(top), readFileSync(join(top,'secret.txt'),'utf8'));
}
/**
 * Read as text, `d/l1/..` is `d`, inside the target. Followed on disk, `d/l1` is the target itself
 * and `..` its parent, where secret.txt lies.
 */
const chain = [head({ path: 'd/', type: 'Directory', mode: 0o755 }), head({ path: 'd/l1', type: 'SymbolicLink', linkpath: '..' }), head({ path: 'l2', type: 'SymbolicLink', linkpath: 'd/l1/..' })];
await run('write through', [...chain, head({ path: 'l2/evil.txt', type: 'File' }, 'EVIL')], {});
await run('write through collect', [...chain, head({ path: 'l2/evil.txt', type: 'File' }, 'EVIL')], { collect: true });
await run('hardlink', [...chain, head({ path: 'h', type: 'Link', linkpath: 'l2/secret.txt' })], {});
// If `h` shared its content with secret.txt, writing the second `h` in place would show in the
// text printed last.
await run('hardlink collect', [...chain, head({ path: 'h', type: 'Link', linkpath: 'l2/secret.txt' }), head({ path: 'h', type: 'File' }, 'OVERWRITE')], { collect: true });
await run('case', [head({ path: 'A', type: 'SymbolicLink', linkpath: 'b' }), head({ path: 'b/', type: 'Directory', mode: 0o755 }), head({ path: 'A/x', type: 'File' }, 'x')], {});
// zip bomb with a lying size
const zip = new AdmZip(); zip.addFile('big.txt', Buffer.alloc(300e6)); const bytes = zip.toBuffer();
for (const declared of [0, 10]) {
const lying = Buffer.from(bytes); 
// The unpacked size stands twice: 24 bytes into the central directory's record, and at 22 in the
// local header, which opens the archive. Both must tell the same.
const c = lying.indexOf(Buffer.from([0x50,0x4b,1,2])); lying.writeUInt32LE(declared, c+24); lying.writeUInt32LE(declared, 22);
const before = process.memoryUsage().rss; const t0 = Date.now();
try { const f = extractZipSafely(lying); console.log('zip', declared, readdirSync(f), lstatSync(join(f,'big.txt')).size); } catch (e) { console.log('zip', declared, 'threw', (e as Error).message); }
console.log(Date.now()-t0, 'ms', Math.round((process.memoryUsage().rss-before)/1e6), 'MB');
}
