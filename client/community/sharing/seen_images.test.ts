/*
 * Runs withSeenImages against a made-up member list and a fetch that knows three files, then looks
 * at where each address in the note leads.
 */
import { afterEach, expect, test, vi } from "vitest";
import { addressOfUserFile } from "#client/storage/backend/file_uploads.ts";
import { SignInStore } from "#client/storage/backend/sign_in.ts";
import { withSeenImages } from "./seen_images.ts";

vi.mock("#client/storage/backend/backend_request.ts", async (original) => ({
  ...(await original<object>()),
  callServerApi: async () => ({ users: [{ userId: "ada" }, { userId: "grace" }] }),
}));
afterEach(() => vi.unstubAllGlobals());

test("readers are led to whichever member has added a picture or a linked file, and to the author for what is on its way", async () => {
  vi.spyOn(SignInStore, "get").mockReturnValue({ user: { _id: "ada" } } as never);
  const there = [
    addressOfUserFile("her heart.png", "grace"),
    addressOfUserFile("mine.png"),
    addressOfUserFile("b.pdf", "grace"),
  ];
  // new.png is at no member's address, so its own address is expected back unchanged.
  vi.stubGlobal("fetch", async (url: string) => new Response(null, { status: there.includes(url) ? 200 : 404 }));
  const picture = (name: string) => ({ i: "i", url: addressOfUserFile(name) });
  const key = [
    ...["her heart.png", "mine.png", "new.png"].map(picture),
    { i: "m", text: "b", linkUrl: addressOfUserFile("b.pdf") },
  ];
  // The owner must differ from the signed-in "ada": for one's own knowledge base no address is
  // looked up, and her heart.png would stay under ada instead of moving to grace.
  const [note] = await withSeenImages([{ _id: "line", key }], "shared");
  expect(note).toMatchObject({
    key: [{ url: there[0] }, { url: there[1] }, { url: addressOfUserFile("new.png") }, { linkUrl: there[2] }],
  });
});
