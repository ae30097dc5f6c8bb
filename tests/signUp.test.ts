/*
 * Goes through the two ways to choose a password, registration by phone and reset by e-mail, and
 * ends each by signing in, which shows that the chosen password is good.
 */
import { after, test } from 'node:test';
import { startApplication } from './application.ts';
import { Person } from './person.ts';

const application = await startApplication();
const person = new Person(application);
after(application.stop);

test('somebody new opens an account by phone and comes back to it with the password', async () => {
  await person.choosePassword('register', '13900000001');
  await person.signIn('13900000001');
});

test('whoever has forgotten the password chooses another one by e-mail, and comes back with that', async () => {
  // This login goes straight to the cloud and not through the page, so the application has not
  // seen the forgotten password.
  const body = JSON.stringify({ identifier: 'ann@example.com', password: 'forgotten' });
  const headers = { 'content-type': 'application/json' };
  await fetch(`${application.cloud.url}/api/auth/login`, { method: 'POST', headers, body });
  await person.choosePassword('reset', 'ann@example.com');
  await person.signIn('ann@example.com');
});
