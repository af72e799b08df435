/*
 * Turns what the model wants to write, delete, tag or insert into proposals, and changes no note
 * itself. Each tool first looks up its target, answers with an error if that is missing or unfit,
 * and otherwise returns a result for the model beside a proposal with all that the card needs.
 * Lines and tables go through findPlaceForLines, which may choose another place than the one
 * named, while edits and deletions stay with the exact id.
 */
import { z } from "zod";
import { markdownOfLine } from "#client/ai/ask/sent_lines.ts";
import { cardSources } from "#client/ai/needs.ts";
import { isSearchPortal } from "#client/model/documents/where_shown.ts";
import { findTagNamed } from "#client/model/tags/all_tags.ts";
import { findSharedNote, isShared, sharedLine, sharedName } from "#client/model/zib/shared_text.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { addressesIn } from "../controller/url_sources.ts";
import { readChangedLine } from "../drafts/write_card.ts";
import { namedRowsOfTable, rowsOfTable, tableArguments } from "./table_arguments.ts";
import { type AIAgentRuntimeContext, type AIAgentToolHandler, makeToolErrorResult } from "./tool_handler.ts";

/**
 * Goes into every successful result here, as the model would otherwise take "ok: true" to mean
 * that the change is made.
 */
const WAITS_FOR_USER =
  "The user sees a preview with a button. Nothing has been written yet: do not say that it has. They decide.";

/**
 * Of the addresses in the text, only those that the context already knows are passed on as images;
 * one that the model made up is left out.
 */
const knownImages = (text: string, { isKnownUrl }: AIAgentRuntimeContext) => addressesIn(text).filter(isKnownUrl);

/**
 * What is new on a file stands with the notes on it: below the file, nobody would see it beside them. Nor would they below a table or a
 * search, which show notes of other places.
 */
async function findPlaceForLines(zibId: string): Promise<ZibObject | undefined> {
  // Three steps: find the note, go from a search portal to its parent, then prefer the notes on
  // that place if there are any and they are shared. If they are not shared, the place itself is
  // used. Undefined comes out when the note is not found or the portal has no parent, and callers
  // must turn that into an error.
  const found = await findSharedNote(zibId);
  const zib = found && isSearchPortal(found) ? await found.parentZibAsync() : found;
  const notes = zib && (await cardSources().notesOn(zib));
  return notes && isShared(notes) ? notes : zib;
}

/** What the model proposes. Each answers with a card, and only a press on its button writes (`write_card.ts`). */
export const draftingTools: Readonly<Record<string, AIAgentToolHandler>> = {
  create_doc: {
    args: z.object({ title: z.string().trim().min(1), text: z.string() }),
    execute: async ({ title, text }, context) => ({
      result: { ok: true, document_name: title, note: WAITS_FOR_USER },
      proposal: {
        kind: "create_document",
        title,
        markdownText: text,
        position: "bottom",
        images: knownImages(text, context),
      },
    }),
  },

  append_doc: {
    args: z.object({ id: z.string(), text: z.string(), pos: z.enum(["top", "bottom"]).catch("bottom") }),
    // A missing or unknown position does not fail the call: the schema's catch turns it into
    // "bottom".
    async execute({ id, text, pos }, context) {
      const zib = await findPlaceForLines(id);
      if (!zib) return makeToolErrorResult("Document not found.");
      // The id and name are those of the place that was found, which can differ from what the
      // model gave, so that it speaks of the note where the lines will really stand.
      return {
        result: { ok: true, document_id: zib._id, document_name: sharedName(zib), position: pos, note: WAITS_FOR_USER },
        proposal: {
          kind: "append_to_document",
          zibId: zib._id,
          markdownText: text,
          position: pos,
          images: knownImages(text, context),
        },
      };
    },
  },

  edit_zib: {
    args: z.object({ id: z.string(), text: z.string().trim().min(1) }),
    async execute({ id, text }, context) {
      const zib = await findSharedNote(id);
      if (!zib) return makeToolErrorResult("Zib not found.");
      // Checked before the text is read, so that the model learns that no other wording would
      // help.
      if (zib.isPowerup()) return makeToolErrorResult("This line belongs to Kessaro and cannot be changed.");
      const images = knownImages(text, context);
      // The same reading that a changed line needs is tried here, so text that does not fit one
      // line comes back to the model at once and not after the user has pressed the button.
      if (!(await readChangedLine(zib, text, images))) {
        return makeToolErrorResult("The text must be one line.");
      }
      // The proposal carries the line as it reads now, in "shown", beside the text that is to
      // replace it.
      return {
        result: { ok: true, zib_id: id, zib_name: sharedLine(zib), note: WAITS_FOR_USER },
        proposal: { kind: "replace_zib", zibId: id, markdownText: text, images, shown: await markdownOfLine(zib) },
      };
    },
  },

  delete_doc: {
    args: z.object({ id: z.string() }),
    async execute({ id }) {
      const zib = await findSharedNote(id);
      if (!zib) return makeToolErrorResult("Document not found.");
      // Plain lines are refused here and have delete_zib, which takes documents too and reports
      // them as was_document.
      if (!zib.isTaggedAsDocument()) return makeToolErrorResult("delete_doc only supports documents.");
      return {
        result: {
          ok: true,
          document_id: id,
          document_name: sharedName(zib),
          requires_user_confirmation: true,
          note: WAITS_FOR_USER,
        },
        proposal: { kind: "delete", zibId: id },
      };
    },
  },

  delete_zib: {
    args: z.object({ id: z.string() }),
    async execute({ id }) {
      const zib = await findSharedNote(id);
      if (!zib) return makeToolErrorResult("Zib not found.");
      // The same guard as in edit_zib, as these lines are not the user's to remove.
      if (zib.isPowerup()) return makeToolErrorResult("Power-up Zibs cannot be deleted.");
      return {
        result: {
          ok: true,
          zib_id: id,
          zib_text: sharedName(zib),
          was_document: zib.isTaggedAsDocument(),
          requires_user_confirmation: true,
          note: WAITS_FOR_USER,
        },
        proposal: { kind: "delete", zibId: id },
      };
    },
  },

  tag_zibs: {
    args: z.object({ ids: z.array(z.string()).min(1), tag: z.string().trim().min(1) }),
    async execute({ ids, tag }) {
      // The Set drops repeated ids, so that a note is looked up and proposed once: ["a", "a", "b"]
      // leads to two lookups.
      const found = await Promise.all([...new Set(ids as string[])].map((id) => findSharedNote(id)));
      // Undefined if no tag has this name yet. Then no note can bear it, and the filter below
      // leaves out only those that were not found.
      const known = await findTagNamed(tag);
      // With three ids, of which one is not found and one already bears the tag, only the third
      // goes into the proposal.
      const untagged = found.filter((zib) => zib && !(known && zib.typeParentsInclude(known._id)));
      const zibIds = untagged.flatMap((zib) => zib?._id ?? []);
      // Reached both when no id was found and when all that were found bear the tag already.
      if (zibIds.length === 0) return makeToolErrorResult("There are no zibs left to tag in this preview.");
      return {
        result: { ok: true, tag_name: tag, note: WAITS_FOR_USER },
        proposal: { kind: "tag", tagName: tag, zibIds },
      };
    },
  },

  insert_simple_table: {
    args: tableArguments,
    async execute({ id, title = "", columns, rows }) {
      // The id is optional. Without one the proposal has no zibId, which is no error; an id that
      // leads nowhere is one, so that the table does not end up in a place that nobody named.
      const target = id ? await findPlaceForLines(id) : undefined;
      if (id && !target) return makeToolErrorResult("Document not found.");
      return {
        result: { ok: true, note: WAITS_FOR_USER },
        proposal: { kind: "simple_table", zibId: target?._id, title, rows: rowsOfTable(columns, rows) },
      };
    },
  },

  insert_advanced_table: {
    args: tableArguments,
    async execute({ id, title = "", columns, rows }) {
      const target = id ? await findPlaceForLines(id) : undefined;
      if (id && !target) return makeToolErrorResult("Document not found.");
      // Unlike the simple table, this one sends its columns separately, next to rows that are made
      // from them by name.
      const named = namedRowsOfTable(columns, rows);
      return {
        result: { ok: true, note: WAITS_FOR_USER },
        proposal: { kind: "tag_table", zibId: target?._id, title, columns, rows: named },
      };
    },
  },
};
