/*
 * Runs applyCnMirrorEnvRuntime on environments of its own and compares only the variables named in
 * the last column: an index chosen for uv keeps uv's mirrors away but not pip's, an empty value
 * counts as unset, and just the value 1 switches the mirrors off.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { applyCnMirrorEnvRuntime, PACKAGE_INDEXES } from './mirrors.ts';
import { HUBS } from './models/sources.ts';

const [first, second] = PACKAGE_INDEXES.mirrors;

for (const [what, before, after] of [
  ['nothing', {}, { UV_INDEX: `${first} ${second}`, UV_DEFAULT_INDEX: PACKAGE_INDEXES.official, PIP_INDEX_URL: first }],
  [
    'an index for uv',
    { UV_INDEX_URL: 'https://own' },
    { UV_INDEX: undefined, UV_INDEX_URL: 'https://own', PIP_INDEX_URL: first },
  ],
  ['an empty hub', { HF_ENDPOINT: '' }, { HF_ENDPOINT: HUBS.mirror }],
  ['another hub', { HF_ENDPOINT: 'https://own' }, { HF_ENDPOINT: 'https://own' }],
  ['that it wants none', { QUORVANE_DISABLE_CN_MIRRORS: '1' }, { UV_INDEX: undefined, HF_ENDPOINT: undefined }],
  ['another word for that', { QUORVANE_DISABLE_CN_MIRRORS: 'true' }, { HF_ENDPOINT: HUBS.mirror }],
] as const) {
  test(`children are pointed to mirrors where the user set ${what}`, () => {
    // A copy, since the function writes into what it is given.
    const env: Record<string, string | undefined> = { ...before };
    applyCnMirrorEnvRuntime(undefined, env);
    for (const [name, value] of Object.entries(after)) assert.equal(env[name], value, name);
  });
}
