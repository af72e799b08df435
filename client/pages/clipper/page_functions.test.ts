/*
 * Sends a burst of messages to messageHandler and compares the whole list of replies that a fake
 * source has recorded. The functions and the allowed extensions are passed in, so no real note is
 * touched.
 */
import { expect, test, vi } from "vitest";
import { messageHandler } from "./page_functions.ts";

test("pages of this host get their answers in order, and nobody else gets any", async () => {
  // The handler compares the sender's host with location.host, so this must be set before the
  // first message.
  vi.stubGlobal("location", { host: "js.kessaro.localhost" });
  vi.spyOn(console, "log").mockImplementation(() => {});
  const replies: unknown[] = [];
  const source = { postMessage: (message: unknown, options: unknown) => void replies.push([message, options]) };
  const functions = new Map([["note", async (_id: string) => ({ _id })]]);
  const ownOrigin = "http://js.kessaro.localhost";
  const ask = (data: unknown, origin = ownOrigin) => messageHandler({ data, origin, source }, functions, ["clipper"]);
  await Promise.all([
    ask({ function: "constructor", messageId: 0 }),
    ask({ function: "note", data: "stolen", messageId: 1 }, "https://js.kessaro.localhost.example.org"),
    ask({ function: "note", data: "reply", messageId: 2, return: true }),
    ask({ function: "note", data: "extension", messageId: 5 }, "chrome-extension://other"),
    ask(null),
    ask({ function: "note", data: "a", messageId: 3 }),
    ask({ function: "note", data: "b", messageId: 4 }),
  ]);
  // The ids are 3 + 0 and 3 + 1. Comparing the full array proves the order and that the other five
  // messages got nothing.
  expect(replies).toEqual(
    ["a", "b"].map((_id, i) => [{ messageId: 3 + i, value: { _id }, return: true }, { targetOrigin: ownOrigin }]),
  );
});
