/*
 * Checks over a real loopback connection that PageServer answers 403 to a POST whose body is still
 * open, since waiting for its end would hang the test.
 */
import http from "node:http";
import { afterEach, expect, test } from "vitest";
import { PageServer } from "./page_server.ts";

const ORIGIN = "http://js.kessaro.localhost";
const server = new PageServer(undefined);
afterEach(() => server.close());

// The first is refused by origin, unread; the second passes that check, but its 2 ** 23 bytes
// exceed the limit of 2 ** 22.
test.each([
  ["of another origin", "http://elsewhere", 1],
  ["longer than any question", ORIGIN, 2 ** 23],
])("a body %s is refused before it ends", async (_name, origin, length) => {
  await server.listen();
  server.doorsByToken.set("token", { origin: ORIGIN, connect() {}, answer: () => "secret" });
  const status = await new Promise((answer, fail) => {
    const options = { port: server.port, method: "POST", headers: { origin } };
    const request = http.request(options, ({ statusCode }) => answer(statusCode)).on("error", fail);
    // It never ends.
    request.write(Buffer.alloc(length));
  });
  expect(status).toBe(403);
});
