/*
 * Draws a small reader to static markup, with server data given through the context or written on
 * a stubbed `window`, and checks which one is used. It also checks that the JSON for a script can
 * hold no text that ends it.
 */
import { renderToStaticMarkup } from "react-dom/server";
import { afterEach, expect, test, vi } from "vitest";
import {
  type ServerData,
  ServerDataContext,
  toScriptSafeJson,
  useCommunityV2PageData,
  useServerData,
} from "./use_server_data.ts";

afterEach(() => vi.unstubAllGlobals());

function Reader({ read }: { read(): string }) {
  return <>{read()}</>;
}

const draw = (given: ServerData, read = () => useServerData().communityV2Page?.kind ?? "nothing") =>
  renderToStaticMarkup(
    <ServerDataContext value={given}>
      <Reader read={read} />
    </ServerDataContext>,
  );

test("a page takes what the server drew it with, or else what stands in the document", () => {
  // There is no `window` yet, so the empty context itself is the answer. The stub must come after
  // this line.
  expect([draw({}), draw({ communityV2Page: { kind: "drawn", data: 1 } })]).toEqual(["nothing", "drawn"]);
  vi.stubGlobal("window", { __SERVER_DATA__: { communityV2Page: { kind: "written" } } });
  expect(draw({})).toBe("written");
});

test("no text ends the script that it stands in", () => {
  const text = "</script><b>\u2028";
  const json = toScriptSafeJson({ text });
  expect(json).not.toMatch(/[<\u2028]/);
  // The escapes are ordinary JSON ones, so parsing gives back the very same text.
  expect(JSON.parse(json)).toEqual({ text });
});

test("a community page takes the data of its own kind", () => {
  const given = { communityV2Page: { kind: "article", data: "cells" } };
  const read = (kind: string) => draw(given, () => String(useCommunityV2PageData(kind)));
  expect([read("article"), read("class")]).toEqual(["cells", "undefined"]);
});
