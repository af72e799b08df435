import { expect, test } from "vitest";
import type { ZibHit } from "#client/search/search_hits.ts";
import { suggestionOfHit } from "./note_hits.tsx";

test("the way to a note leaves out notes without a name", () => {
  const path = ["Wide", "", " ", "Cells"].map((text, i) => ({ zibId: `${i}`, text }));
  const hit: Partial<ZibHit> = { type: "zib", zibId: "a", text: "wall", path };
  expect(suggestionOfHit(hit as ZibHit).description).toBe("Wide › Cells");
});
