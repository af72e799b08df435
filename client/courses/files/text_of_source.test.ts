/*
 * Checks with a small outline that private lines, and references to them, leave no trace in the
 * text of a document.
 */
import { expect, test } from "vitest";
import { openOutline } from "#client/model/zib/test_zibs.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { textOfSource } from "./text_of_source.ts";

test("the text of a document tells nothing of what is private, also where it is only named", async () => {
  const secret = { applied_powerups: { [BuiltInPowerupCode.SuperPrivate]: { v: true } } };
  // Nothing marks monday itself: it is private through its parent diary, so a look at the marks of
  // the named line alone would let its name through.
  const find = await openOutline("cells\n  line\n    hidden\n      below\n  wall\n  value\ndiary\n  monday\ncolumn", {
    line: { key: ["See ", { i: "q", _id: "wall" }, { i: "q", _id: "diary" }, { i: "q", _id: "monday" }] },
    hidden: secret,
    diary: secret,
    value: { key: [{ i: "q", _id: "column" }], value: ["much"] },
    column: { applied_powerups: { ...secret.applied_powerups, [BuiltInPowerupCode.Slot]: { v: true } } },
  });
  expect(await textOfSource(find("cells"))).toBe("See wall\nwall");
});
