/*
 * Checks against local model servers what `askModel` refuses: a redirect to another address, in
 * three wire formats, and a web page in place of a reply. The content type alone must not decide,
 * since a real reply may carry the wrong one.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startModelServer } from '../testing/modelServer.ts';
import { askModel } from './ask.ts';
import type { Endpoint } from './endpoint.ts';

const model = { provider: 'x', model: 'm', contextTokens: 1000, efforts: [], headers: {}, apiKey: 'sk-secret' };
const ask = (baseUrl: string, format: Endpoint['format']) => {
  const request = { system: '', messages: [{ role: 'user', content: 'Hi' }] } as const;
  return askModel({ ...model, baseUrl, format }, request, { onText() {} }, AbortSignal.timeout(5000));
};

for (const format of ['anthropic_messages', 'chat_completions', 'responses'] as const) {
  test(`neither key nor question follows a server that sends ${format} elsewhere`, async () => {
    await using elsewhere = await startModelServer(['Thank you.']);
    // A client that followed a 307 would repeat the request, body included, at the new address.
    const moved = { status: 307, body: '', headers: { location: `${elsewhere.address}/messages` } };
    await using server = await startModelServer([moved]);
    await assert.rejects(ask(server.address, format), /接口地址/);
    // The rejection alone doesn't show that nothing was sent; the second server's count does.
    assert.equal(elsewhere.requests.length, 0);
  });
}

test('a web page is no model, but a reply may be called one', async () => {
  const headers = { 'content-type': 'text/html' };
  const event = `data: ${JSON.stringify({ choices: [{ delta: { content: 'Hi' }, finish_reason: 'stop' }] })}\n\n`;
  // Both replies claim to be HTML; only the body tells them apart.
  await using server = await startModelServer([
    { status: 200, body: '<html><h1>Welcome</h1></html>', headers },
    { status: 200, body: event, headers },
  ]);
  await assert.rejects(ask(server.address, 'chat_completions'), /网页/);
  assert.equal((await ask(server.address, 'chat_completions')).content, 'Hi');
});
