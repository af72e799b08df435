/*
 * Checks that `createLinkZibsForUrls` cuts a text at its addresses, makes a note for each and
 * leaves other items alone. The model is opened before the modules under test are imported.
 */
import { afterAll, expect, test } from "vitest";
import { closeModels, openModel } from "#client/model/test_model.ts";
import { RichTextMark } from "#client/records/rich_text.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";
import { textItem } from "../line/items/items.ts";

const server = await TestServer.start();
afterAll(async () => {
  await closeModels();
  await server.stop();
});

test("each address in a text gets a note to which it links; a text without one stays the same item", async () => {
  await openModel(server);
  const { getZibCollection } = await import("#client/model/zib/zib_lookup.ts");
  const { currentKnowledgeBaseId } = await import("#client/storage/ids/current_knowledge_base.ts");
  const { createLinkZibsForUrls } = await import("./link_zibs.ts");
  const plain = textItem("none", { [RichTextMark.BOLD]: true });
  const urls = ["https://a.example/b?c", "http://d.example"];
  // The comma and the full stop right behind the addresses must end up outside the links.
  const { newText, links } = await createLinkZibsForUrls([textItem(`see ${urls[0]}, now ${urls[1]}.`), plain]);
  expect(links.map(({ url }) => url)).toEqual(urls);
  const [first, second] = links.map(({ zibId }) => zibId);
  // `elementId` is blanked on both sides, so that only the rest of each item is compared.
  expect(newText.map((item) => ({ ...item, elementId: "" }))).toEqual(
    [
      textItem("see "),
      textItem(urls[0], { [RichTextMark.INLINE_LINK]: first }),
      textItem(", now "),
      textItem(urls[1], { [RichTextMark.INLINE_LINK]: second }),
      textItem("."),
      plain,
    ].map((item) => ({ ...item, elementId: "" })),
  );
  // `toBe` asks for the very same object; an equal copy would fail.
  expect(newText.at(-1)).toBe(plain);
  expect(getZibCollection(currentKnowledgeBaseId()).findOne(second)!.key).toEqual([urls[1]]);
});
