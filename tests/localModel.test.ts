import assert from 'node:assert/strict';
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { after, test } from 'node:test';
import { sha256Hex } from '../src/base/digest.ts';
import { silentLog } from '../src/base/log/log.ts';
import { resolveGeneralAbiTag, resolvePyPluginsDir } from '../src/core/provisioning/python/interpreters.ts';
import { startApplication } from './application.ts';
import { Person } from './person.ts';

const application = await startApplication();
const { folder, page, stop } = application;
const person = new Person(application);
after(stop);

/** Stands for the program that runs models: it says which file it was given. */
const ENGINE = `
import argparse, json
from http.server import BaseHTTPRequestHandler, ThreadingHTTPServer

options = argparse.ArgumentParser()
for name in ("model", "host", "port", "n_ctx"):
    options.add_argument("--" + name)
given = options.parse_args()
said = open(given.model).read()

class Server(BaseHTTPRequestHandler):
    def do_GET(self):
        self.answer("application/json", json.dumps({"data": [{"id": given.model}]}))

    def do_POST(self):
        self.rfile.read(int(self.headers["Content-Length"]))
        pieces = [{"delta": {"content": said}, "finish_reason": None}, {"delta": {}, "finish_reason": "stop"}]
        events = [json.dumps({"choices": [{"index": 0, **piece}]}) for piece in pieces]
        self.answer("text/event-stream", "".join("data: %s\\n\\n" % event for event in [*events, "[DONE]"]))

    def answer(self, kind, body):
        self.send_response(200)
        self.send_header("Content-Type", kind)
        self.end_headers()
        self.wfile.write(body.encode())

ThreadingHTTPServer((given.host, int(given.port)), Server).serve_forever()
`;

function write(path: string, content: string): void {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, content);
}

test('a person installs a model on this computer and chats with it, also after its server has gone', async () => {
  const model = 'I run on your computer.';
  const offer = { id: 'small', name: 'Small', address: 'small.gguf', size: model.length, sha256: sha256Hex(model) };
  write(join(folder, 'cloud/local-model/small.gguf'), model);
  write(
    join(folder, 'cloud/local-model/releases.json'),
    JSON.stringify({ releases: [{ version: '1.0', models: [offer] }] }),
  );
  await person.signIn('ann@example.com');
  const home = join(folder, 'data', 'accounts', person.accountHome());
  const packages = resolvePyPluginsDir(home, await resolveGeneralAbiTag('/usr/bin/python3', silentLog));
  write(join(packages, 'llama_cpp/__init__.py'), '');
  write(join(packages, 'llama_cpp/server/__init__.py'), '');
  write(join(packages, 'llama_cpp/server/__main__.py'), ENGINE);

  await page.run(`void (location.hash = '/settings?section=local-model')`);
  for (const button of ['upgrade', 'download', 'start', 'use']) await page.click(`.local-model [name=${button}]`);
  await page.until(`document.querySelector('.local-model li')?.textContent.includes('Used by chats')`);
  const id = await person.openNewChat();
  await person.say('Where are you?');
  assert.deepEqual(await person.linesOf(id), ['user: Where are you?', `general_assistant: ${model}`]);

  await page.run('quorvane.cerebellum.serverStop()');
  await person.say('Still there?');
  assert.equal((await person.linesOf(id)).at(-1), `general_assistant: ${model}`);

  // It goes with the application, and comes back with the next message.
  await application.restart();
  await person.send(id, 'And now?');
  assert.equal((await person.linesOf(id)).at(-1), `general_assistant: ${model}`);

  await page.run(`void (location.hash = '/settings?section=local-model')`);
  await page.click('.local-model [name=uninstall]');
  await page.click('dialog.confirm[open] .danger');
  await page.until(`document.querySelector('.local-model [role=status]')?.textContent.includes('Removed')`);
  assert.deepEqual(
    application.processes().filter(({ description }) => description.includes('llama_cpp')),
    [],
  );
});
