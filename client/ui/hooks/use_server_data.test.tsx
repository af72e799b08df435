import { renderToStaticMarkup } from "react-dom/server";
import { afterEach, expect, test, vi } from "vitest";
import { type ServerData, ServerDataContext, toScriptSafeJson, useServerData } from "./use_server_data.ts";

afterEach(() => vi.unstubAllGlobals());

function Reader() {
  return <>{useServerData().communityV2Page?.kind ?? "nothing"}</>;
}

const draw = (given: ServerData) =>
  renderToStaticMarkup(
    <ServerDataContext value={given}>
      <Reader />
    </ServerDataContext>,
  );

test("a page takes what the server drew it with, or else what stands in the document", () => {
  expect([draw({}), draw({ communityV2Page: { kind: "drawn", data: 1 } })]).toEqual(["nothing", "drawn"]);
  vi.stubGlobal("window", { __SERVER_DATA__: { communityV2Page: { kind: "written" } } });
  expect(draw({})).toBe("written");
});

test("no text ends the script that it stands in", () => {
  const text = "</script><b>\u2028";
  const json = toScriptSafeJson({ text });
  expect(json).not.toMatch(/[<\u2028]/);
  expect(JSON.parse(json)).toEqual({ text });
});
