// The first page of the main window: asks the main process whether somebody is signed in, and shows the answer.

interface Bridge {
  authStatus(): Promise<unknown>;
}

const { quorvane } = globalThis as unknown as { quorvane: Bridge };
const answer = document.querySelector('#answer');

quorvane.authStatus().then(
  (status) => answer?.replaceChildren(JSON.stringify(status)),
  (error: Error) => answer?.replaceChildren(error.message),
);
