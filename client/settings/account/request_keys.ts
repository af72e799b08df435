/** A request to a backend. Two whose `key` is equal share one cached answer. */
export interface RequestKey {
  url: string;
  method: string;
  options: object;
  key: [url: string, method: string, options: object];
}

export interface RequestWithBodyKey extends Omit<RequestKey, "options"> {
  params: object;
  body: unknown;
}

export function requestKey(url: string, method: string, options: object = {}): RequestKey {
  return { url, method, options, key: [url, method, options] };
}

export function requestWithBodyKey(url: string, method: string, params: object, body: unknown): RequestWithBodyKey {
  return { url, method, params, body, key: [url, method, { params, data: body }] };
}
