// Short questions to the service about itself.

export interface ServiceAddress {
  readonly baseUrl: string;
  readonly token: string;
}

/** The answer's content, null when it isn't JSON; nothing when the service doesn't answer with success in time. */
export async function askService(
  { baseUrl, token }: ServiceAddress,
  path: string,
  timeoutMs: number,
): Promise<unknown> {
  try {
    const response = await fetch(`${baseUrl}${path}`, {
      headers: { authorization: `Bearer ${token}` },
      signal: AbortSignal.timeout(timeoutMs),
    });
    const body = await response.text();
    return response.ok ? parseJson(body) : undefined;
  } catch {
    return undefined;
  }
}

function parseJson(body: string): unknown {
  try {
    return JSON.parse(body);
  } catch {
    return null;
  }
}
