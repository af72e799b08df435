/*
 * Finds or creates the notes that the clipper fills: one document for a page address, and children
 * with text below a given parent. Neither function takes clipperRequestLock itself, so callers
 * wrap them in it, and taking it again in here would nest it. getClippedPage makes its changes
 * inside one write guarantee, while createChildZibWithText first waits for its parent and then
 * creates.
 */
import { getOrCreateLinkZib } from "#client/editor/clipboard/named_notes.ts";
import { asyncParseFromString } from "#client/model/rich_text/parsing.ts";
import { createChildZib } from "#client/model/zib/new_zib.ts";
import { asyncGetOrCreateZibWithKey } from "#client/model/zib/zib_by_key.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import { sleep } from "#client/runtime/waiting/sleep.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";

export interface ClippedPage {
  url: string;
  title: string;
}

const { KEY, VALUE } = ZibFieldKeys;
const silently = { pauseUndoRedo: true };
/**
 * The first look is immediate and a second passes before each other one, so a missing parent is
 * given up after 11 seconds of sleeping.
 */
const PARENT_LOOKS = 12;

/** Requests of the clipper take their turns. */
export const clipperRequestLock = <T>(run: () => Promise<T>): Promise<T> => withLock("clipperRequest", run);

/** The document of a web page, below "Web Pages". One that has a title of the user's own keeps it. */
export async function getClippedPage({ url, title }: ClippedPage, { isTagged = false } = {}): Promise<ZibObject> {
  if (!/^https?:\/\//i.test(url)) throw new Error(`Not the address of a web page: ${url}`);
  const knowledgeBaseId = currentKnowledgeBaseId();
  return writeGuarantee("clipperURL", silently, async () => {
    const page = await getOrCreateLinkZib(url, knowledgeBaseId);
    // A new one is called like its address.
    const text = page.getKeyAsString().trim();
    // A key that still equals the address counts as unnamed. Once a title is set, a later clip of
    // the same address skips this block, and with it the tagging.
    if (text === "" || text === url) {
      await page.update({ [KEY]: [title || url] });
      if (isTagged)
        await page.addTypeParent(await asyncGetOrCreateZibWithKey(["Clipped Document"], undefined, knowledgeBaseId));
    }
    // Only a page without a parent is filed, so one that was moved elsewhere stays there.
    if (!page.parent) {
      const parent = await asyncGetOrCreateZibWithKey([translate("Web Pages")], undefined, knowledgeBaseId);
      await parent.setIsDocument(true);
      await page.setParent(parent);
    }
    await page.setIsDocument(true);
    return page;
  });
}

/** The parent may still be on its way from the server. */
export async function createChildZibWithText(parentId: string, key?: string, value?: string): Promise<ZibObject> {
  const knowledgeBaseId = currentKnowledgeBaseId();
  let parent: ZibObject | undefined;
  for (let look = 0; !parent && look < PARENT_LOOKS; look++) {
    if (look > 0) await sleep(1000);
    parent = await getZibCollection(knowledgeBaseId).findOneAsync(parentId);
  }
  if (!parent) throw new Error("Parent not found");
  // An undefined text leaves its field out altogether, while an empty string is still parsed and
  // set.
  const fields = {
    ...(key !== undefined && { [KEY]: await asyncParseFromString(key, knowledgeBaseId) }),
    ...(value !== undefined && { [VALUE]: await asyncParseFromString(value, knowledgeBaseId) }),
  };
  return createChildZib(parent, fields);
}
