/*
 * Checks which published notes are found for given ones, with a mocked dictionary of versions over
 * a small outline.
 */
import { expect, test, vi } from "vitest";
import { idsOf, openOutline } from "#client/model/zib/test_zibs.ts";
import { publishedVersions } from "./published_versions.ts";
import { findPublished } from "./unsharing_question.ts";

test("what others read is found below notes that go, and around those that become private", async () => {
  const find = await openOutline("folder\n  cells\n    line\n  plants\n    leaf\nother\n  ended");
  // "ended" has no numeric version and so counts as unpublished; "lost" has one, but no note in
  // the outline.
  const entries = { cells: { v: 1 }, plants: { v: 2 }, other: { v: 3 }, ended: { v: null as never }, lost: { v: 4 } };
  vi.spyOn(publishedVersions, "getNestedDict").mockReturnValue(entries);
  const published = async (id: string, alsoAround?: boolean) => idsOf(await findPublished([find(id)], alsoAround));
  expect(await published("folder")).toEqual(["cells", "plants"]);
  expect(await published("cells")).toEqual(["cells"]);
  expect(await published("line")).toEqual([]);
  // "cells" stands above "line", so it is found only when looking around. Likewise "ended" leads
  // to its parent "other", not to itself.
  expect(await published("line", true)).toEqual(["cells"]);
  expect(await published("ended", true)).toEqual(["other"]);
});
