/*
 * Carries out an agent card that the user has accepted, and hands back a result for the model with
 * the ids of the notes concerned. writeCard branches on the kind of card. Where notes are made, it
 * first asks madeBefore and creates with ids from idsForNew, so notes that are found are reported
 * instead of created again. Markdown goes through readyLines before writeGuarantee opens, then
 * through addLines. A changed line goes through readChangeOf, which linesOfCard uses too, so the
 * preview and the write rest on the same decision. takeTagBack reverses the tagging alone.
 */
import { changedLine, changesOfLine } from "#client/ai/ask/kept_marks.ts";
import { markdownOfLine, readSentLine, type SentText, writeSentLine } from "#client/ai/ask/sent_lines.ts";
import { hasWords } from "#client/ai/ask/word_changes.ts";
import type { CopiedLine } from "#client/editor/clipboard/copied_lines.ts";
import { findNamedNotes } from "#client/editor/clipboard/line_writing.ts";
import { namesIn } from "#client/editor/clipboard/unsettled_text.ts";
import type { LineText } from "#client/editor/line/needs.ts";
import { flushAllTextCaches } from "#client/editor/line/zib_text_cache.ts";
import { getZibNotes } from "#client/editor/outline/notes/zib_notes.ts";
import { createLines } from "#client/editor/outline/pasting/paste_into_zib.ts";
import { createDocument } from "#client/model/documents/new_documents.ts";
import { removalDialogs } from "#client/model/needs.ts";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import { getOrCreateTagNamed } from "#client/model/tags/all_tags.ts";
import { parseDayText } from "#client/model/todos/calendar_days.ts";
import { makeZibATask } from "#client/model/todos/tasks.ts";
import { createChildZib, createZib } from "#client/model/zib/new_zib.ts";
import { findSharedNote, sharedLine, sharedName } from "#client/model/zib/shared_text.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { settingsTable } from "#client/settings/settings_table.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { agentWindow } from "../needs.ts";
import type { AgentCard, Position } from "./agent_card.ts";
import { linesOfDraft } from "./draft_lines.ts";
import { idsForNew, madeBefore } from "./made_before.ts";
import { createTable, readCell } from "./write_table.ts";

/**
 * takeTagBack reads madeZibIds and tagZibId from a card under these same names, so a rename has to
 * reach the card too.
 */
export interface WrittenCard {
  /** For the model, so that it knows what came of its proposal. */
  result: { ok: true } & Record<string, unknown>;
  /**
   * New notes for what was created, the edited line for a replacement, and just the newly tagged
   * notes for a tag. Empty after a deletion or a change of the user's name.
   */
  madeZibIds: readonly string[];
  /**
   * Set by the "tag" kind alone, since taking a tag back needs to know which one.
   */
  tagZibId?: string;
}

/**
 * Makes a proposal true, in one step for undo. Only a press of the user leads here. The notes are looked up anew: since the proposal
 * was made they may have gone, or become private.
 */
export async function writeCard(card: AgentCard): Promise<WrittenCard> {
  // Comes before every branch, because several of them read or compare the present text of a line.
  await flushAllTextCaches();
  // Throws the given message when nothing is found, so the branches below can use the note without
  // checking it.
  const find = async (zibId: string, problem: string) => {
    const zib = await findSharedNote(zibId, card.knowledgeBaseId);
    if (!zib) throw new Error(problem);
    return zib;
  };
  switch (card.kind) {
    case "create_document": {
      // A document that is found is reported with its present number of descendants. Its markdown
      // is not read again and nothing is added to it.
      const [made] = await madeBefore(card);
      if (made) return madeDocument(made, made.numDescendants());
      const lines = await readyLines(card.markdownText, card);
      return writeGuarantee("agent.createDocument", async () => {
        const document = await createDocumentOf(card, card.title);
        if (card.isLessonSource) await document.addPowerupByCode(BuiltInPowerupCode.AIGeneratedSource);
        const created = await addLines(document, lines, "bottom");
        return madeDocument(document, created.length);
      });
    }
    case "append_to_document": {
      const target = await find(card.zibId, "Document not found.");
      const written = await readyLines(card.markdownText, card);
      // In a folder, such as a course, each of them would be a document, and a table one without a name.
      const isForFolder = target.isExplicitFolder() && (written.length > 1 || !!written[0]?.kind?.table);
      // Three paragraphs for a folder become one line "AI Tutor" with three children, so
      // lines.length is 1 from here on. A single paragraph that is no table goes into the folder
      // as it is.
      const lines = isForFolder ? [{ key: [translate("AI Tutor")], children: written }] : written;
      // The number of top-level lines has to be known here, so the markdown is read before this
      // check, unlike for a new document.
      let created = await madeBefore(card, lines.length);
      if (created.length === 0) {
        // One id for each top-level line, settled before the write opens. Lines nested below them
        // are not counted.
        const zibIds = await idsForNew(card, lines.length);
        created = await writeGuarantee("agent.append", () => addLines(target, lines, card.position, zibIds));
      }
      const named = { document_id: target._id, document_name: sharedName(target), position: card.position };
      return {
        result: { ok: true, ...named, appended_zib_count: created.length, first_created_bullet_id: created[0]?._id },
        madeZibIds: created.map(({ _id }) => _id),
      };
    }
    case "replace_zib": {
      const zib = await find(card.zibId, "Zib not found.");
      if (zib.isPowerup()) throw new Error("This line belongs to Kessaro and cannot be changed.");
      // Four outcomes: "changed" and undefined become errors, "saved" needs no write, and anything
      // else is the text to write.
      const line = await readChangeOf(card, zib);
      if (line === "changed") throw new Error(translate("The line has changed meanwhile. Ask the tutor again."));
      if (!line) throw new Error("The text must be one line.");
      // "saved" skips the write but still reports success, as the line already reads as proposed.
      if (line !== "saved") await writeSentLine("agent.replaceText", zib, line);
      return {
        result: { ok: true, zib_id: zib._id, zib_text: sharedLine(zib), updated: true },
        madeZibIds: [zib._id],
      };
    }
    case "delete": {
      // Has to come before find, which throws for a note that is gone. A second press on a card
      // whose note was removed thus succeeds.
      if (await getZibCollection(card.knowledgeBaseId).wasRemoved(card.zibId)) {
        return { result: { ok: true, zib_id: card.zibId, deleted: true }, madeZibIds: [] };
      }
      const zib = await find(card.zibId, "Zib not found.");
      if (zib.isPowerup()) throw new Error("Power-up Zibs cannot be deleted.");
      // Put together before the removal, while the name of the note can still be read.
      const result = { ok: true, zib_id: zib._id, zib_text: sharedName(zib), deleted: true } as const;
      // By default this service does nothing. The check after the removal then still finds the
      // document and throws, so no deletion is reported that did not happen.
      if (zib.isTaggedAsDocument()) await agentWindow().deleteDocument(zib);
      else {
        // A shared document may stand below it.
        const unshare = await removalDialogs().unsharingQuestion?.([zib]);
        // Without a question to ask, the note is removed at once. If the user declines, the
        // removal is skipped and the check below throws.
        if (!unshare || (await unshare()))
          await zib.remove(RemoveReason.API_CALL, { skipLargeDeletionConfirmation: true });
      }
      // Others may read it, and could not be kept from it.
      if (zib.refind({ reactive: false })) throw new Error("Nothing was deleted.");
      return { result, madeZibIds: [] };
    }
    case "tag": {
      // Does not use find, so that one missing note doesn't stop the others from being tagged.
      const found = await Promise.all(card.zibIds.map((id) => findSharedNote(id, card.knowledgeBaseId)));
      return writeGuarantee("agent.tag", async () => {
        const tag = await getOrCreateTagNamed(card.tagName, card.knowledgeBaseId);
        // Of five notes, with one gone and two that have the tag already, two remain. Only these
        // two are reported, so taking the tag back leaves it on those that had it before.
        const untagged = found.filter((zib) => zib && !zib.typeParentsInclude(tag._id)) as ZibObject[];
        if (untagged.length === 0) throw new Error("There are no zibs left to tag in this preview.");
        for (const zib of untagged) await zib.addTypeParent(tag);
        return {
          result: { ok: true, tag_name: card.tagName, tag_zib_id: tag._id, tagged_count: untagged.length },
          madeZibIds: untagged.map(({ _id }) => _id),
          tagZibId: tag._id,
        };
      });
    }
    case "todo": {
      const parent = card.parentId ? await find(card.parentId, "Document not found.") : undefined;
      const [made] = await madeBefore(card);
      const todo = made ?? (await createTodoOf(card, parent));
      return { result: { ok: true, zib_id: todo._id, zib_text: sharedName(todo) }, madeZibIds: [todo._id] };
    }
    case "user_name":
      await settingsTable.realUserNameForAi.set(card.name);
      return { result: { ok: true, name: card.name }, madeZibIds: [] };
    case "simple_table":
    case "tag_table": {
      // With a zibId the table goes into that document. Without one, a new document is made around
      // it.
      const target = card.zibId ? await find(card.zibId, "Document not found.") : undefined;
      const [made] = await madeBefore(card);
      // The kept id belongs to the table when there is a target, and otherwise to the new
      // document. What madeBefore finds is therefore one or the other.
      if (made) return target ? madeTable(target, made) : madeDocument(made, made.numDescendants());
      return writeGuarantee("agent.table", async () => {
        const document = target ?? (await createDocumentOf(card, card.title));
        // Without a target, createDocumentOf has already used the card's id for the document, so
        // the table must not get it as well.
        const [_id] = target ? await idsForNew(card) : [];
        // The title names the table only inside a present document. A new document bears the title
        // itself, and its table gets no name here.
        const table = await createTable(card, {
          ...(_id && { _id }),
          ...(target && { [ZibFieldKeys.KEY]: card.title ? [card.title] : [] }),
        });
        await table.setParent(document);
        // Counted after setParent, so that the table and what stands below it are included.
        return target ? madeTable(target, table) : madeDocument(document, document.numDescendants());
      });
    }
    default:
      throw new Error("This tool does not support saving editor content.");
  }
}

async function createDocumentOf(card: AgentCard, title: string): Promise<ZibObject> {
  // The list may be empty. The spread then leaves _id out altogether instead of passing it as
  // undefined.
  const [_id] = await idsForNew(card);
  return createDocument(card.knowledgeBaseId, { fields: { ...(_id && { _id }), [ZibFieldKeys.KEY]: [title] } });
}

async function createTodoOf(card: AgentCard & { kind: "todo" }, parent: ZibObject | undefined): Promise<ZibObject> {
  const [_id] = await idsForNew(card);
  const date = parseDayText(card.dueDay);
  return writeGuarantee("agent.createTodo", async () => {
    const fields = { ...(_id && { _id }), [ZibFieldKeys.KEY]: await readCell(card.title, card.knowledgeBaseId) };
    const zib = parent ? await createChildZib(parent, fields) : await createZib(card.knowledgeBaseId, fields);
    // Runs in the same write that made the note. Without a date it becomes a task with no due
    // date.
    await makeZibATask(zib, date ? { dueDate: { date } } : {});
    return zib;
  });
}

/**
 * lineCount comes from the caller: the lines just added, or all descendants when the document was
 * found or holds a table.
 */
const madeDocument = (document: ZibObject, lineCount: number): WrittenCard => ({
  result: {
    ok: true,
    document_id: document._id,
    document_name: sharedName(document),
    created_zib_count: lineCount,
  },
  madeZibIds: [document._id],
});

/**
 * document is what the table stands in. The id in madeZibIds is that of the table, not of the
 * document.
 */
const madeTable = (document: ZibObject, table: ZibObject): WrittenCard => ({
  result: { ok: true, document_id: document._id, document_name: sharedName(document), zib_id: table._id },
  madeZibIds: [table._id],
});

/** From exactly those notes that its press has tagged. What was written in them since stays. */
export async function takeTagBack({ knowledgeBaseId, madeZibIds = [], tagZibId = "" }: AgentCard): Promise<void> {
  const collection = getZibCollection(knowledgeBaseId);
  const tag = await collection.findOneAsync(tagZibId);
  const zibs = await collection.findManyAsync([...madeZibIds]);
  await writeGuarantee("agent.untag", async () => {
    for (const zib of zibs) await zib.removeTypeParent(tag);
  });
}

/** Nothing for a text that can't take the place of the line. */
export const readChangedLine = (
  zib: ZibObject,
  markdownText: string,
  images: readonly string[],
  markdown?: string,
): Promise<SentText | undefined> =>
  readSentLine(zib, markdownText, {
    // The model was shown the line with a mark that names it, and may repeat that.
    read: (text) => readyLines(text, { images, knowledgeBaseId: zib.owner }, zib._id),
    markdown,
  });

/** What somebody has added since stays: only the difference to what the model knew is written. */
async function readChangeOf(
  { images, markdownText, shown }: Extract<AgentCard, { kind: "replace_zib" }>,
  zib: ZibObject,
): Promise<SentText | "changed" | "saved" | undefined> {
  // This first reading is against the line as it is now. Without a shown text there is nothing to
  // compare with, and it is the final answer.
  const line = await readChangedLine(zib, markdownText, images);
  if (shown === undefined || !line) return line;
  // The application may have ended before the card was marked.
  if (!line.todo && RichTextStore.equals(line.shown, line.sent)) return "saved";
  // A to-do that was only ticked stays so.
  const [present, known] = [await markdownOfLine(zib), shown].map((text) => text.replace(/^\[[ x]\](?: |$)/, ""));
  if (!hasWords(present!, known!)) return "changed";
  return readChangedLine(zib, markdownText, images, shown);
}

/** What a press would write, also in the place of a present text. */
export async function linesOfCard(
  card: Extract<AgentCard, { markdownText: string }>,
  present?: LineText,
): Promise<CopiedLine[]> {
  const { images, knowledgeBaseId, markdownText } = card;
  const isChange = card.kind === "replace_zib";
  const zib = isChange ? await findSharedNote(card.zibId, knowledgeBaseId) : undefined;
  // For the other kinds of card, and for a line that can't be found, this stays undefined and the
  // markdown is shown as a whole below.
  const read = isChange && zib ? await readChangeOf(card, zib) : undefined;
  // Of a line that has changed too much, the card still shows what it would become.
  const line = read === "changed" ? await readChangedLine(zib!, markdownText, images) : read;
  if (present && line === "saved") return [{ ...present, children: [] }];
  // Without a present text there is nothing to mark changes in, so the proposed lines are returned
  // plainly.
  if (!present || !line || line === "saved") return readyLines(markdownText, card);
  const change = changesOfLine(present, line, { knowledgeBaseId, readsCards: true });
  return [{ ...changedLine(present, change), ...(line.todo && { kind: { todo: line.todo } }), children: [] }];
}

/** What the lines name is looked up before the write begins. */
async function readyLines(
  markdownText: string,
  {
    images,
    knowledgeBaseId,
    pictures,
  }: Pick<AgentCard, "knowledgeBaseId" | "pictures"> & { images: readonly string[] },
  ownId?: string,
): Promise<CopiedLine[]> {
  // The line's own id doesn't count as a note, so its mark is not read as a reference to itself.
  const isNote = async (zibId: string) =>
    zibId !== ownId && (await findSharedNote(zibId, knowledgeBaseId)) !== undefined;
  // ownId is given only when one line is replaced, and a table could not take its place.
  const lines = await linesOfDraft(markdownText, { hasTables: !ownId, images, isNote, pictures });
  await findNamedNotes(namesIn(lines), knowledgeBaseId);
  return lines;
}

async function addLines(
  parent: ZibObject,
  lines: readonly CopiedLine[],
  position: Position,
  zibIds?: readonly string[],
): Promise<ZibObject[]> {
  // Below children a, b and c, "bottom" gives the id of c. "top" gives undefined, and so does a
  // parent without children.
  const last = position === "top" ? undefined : (await parent.childrenZibAsync()).at(-1)?._id;
  const place = { portalId: parent._id, parentId: parent._id, afterId: last };
  return (await createLines(getZibNotes(parent.owner), lines, place, { zibIds })).map(({ zib }) => zib);
}
