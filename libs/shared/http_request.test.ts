/*
 * Runs `sendRequest` against a real server on this computer, which echoes the address and body it
 * received or, at one path, stays silent. The first test covers answers, the second the three ways
 * to get none.
 */
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { afterAll, beforeAll, expect, test } from "vitest";
import { sendRequest, TransportError } from "./http_request.ts";

const server = createServer((request, response) => {
  const chunks: Buffer[] = [];
  request.on("data", (chunk) => chunks.push(chunk));
  request.on("end", () => {
    // Never answered, so that only the time limit or the caller's signal can end the request.
    if (request.url === "/slow") return;
    response.statusCode = 404;
    response.end(request.url === "/text" ? "<p>" : JSON.stringify([request.url, Buffer.concat(chunks).toString()]));
  });
});
let address = "";

// Port 0 lets the system choose a free one, which is known only once the server listens.
beforeAll(async () => {
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterAll(() => {
  server.closeAllConnections();
  server.close();
});

test("an answer of any status comes back with its body", async () => {
  const posted = await sendRequest(`${address}/x`, { method: "POST", params: { a: ["1", "ä"] }, data: { b: 2 } });
  // The list becomes a repeated parameter, while `url` stays as it was given, without the query.
  expect(posted).toMatchObject({ status: 404, url: `${address}/x`, data: ["/x?a=1&a=%C3%A4", '{"b":2}'] });
  expect((await sendRequest(`${address}/text`, { method: "GET" })).data).toBe("<p>");
});

test("without an answer the failure tells why", async () => {
  const failure = (url: string, signal?: AbortSignal) =>
    sendRequest(url, { method: "GET", timeout: 50, signal }).catch((error: TransportError) => error);
  expect(await failure(`${address}/slow`)).toMatchObject({ code: "ECONNABORTED", message: "timeout of 50ms exceeded" });
  // Both signals may end a request; the caller's is asked first, hence the cancellation and not a
  // timeout.
  expect(await failure(`${address}/slow`, AbortSignal.abort())).toMatchObject({ code: "ERR_CANCELED" });
  expect(await failure("http://127.0.0.1:1/")).toMatchObject({ code: "ERR_NETWORK" });
  expect(await failure(`${address}/slow`)).toBeInstanceOf(TransportError);
});
