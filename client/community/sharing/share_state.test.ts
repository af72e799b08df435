/*
 * Checks that load() settles with a known but failed state, instead of rejecting, when a
 * document's children can't be read.
 */
import { expect, test } from "vitest";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { DocumentSharing } from "./share_state.ts";

test("a document that can't be read leaves nobody waiting", async () => {
  // Not a file, so load() goes past its early return.
  const document = {
    childrenZibAsync: () => Promise.reject(new Error("gone")),
    isLearningSourceFile: () => false,
  } as unknown as ZibObject;
  const sharing = new DocumentSharing(document);
  await sharing.load();
  expect(sharing.state).toMatchObject({ isKnown: true, hasFailed: true });
});
