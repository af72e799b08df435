/*
 * Gives the model the user's notes as structured results: whole documents, the lines around a
 * note, search hits, pages and quotes of sources, and documents by date. A note asked for by id
 * goes through findSharedNote, and one that isn't found becomes an error result. Reading several
 * documents goes through readAll, which splits one word budget among them, and namesOf supplies
 * the fields that name a document. The sourceTexts functions pick texts out of a finished result
 * by field name, so a field renamed in execute has to be renamed there too.
 */
import { z } from "zod";
import { idTag, readSharedOutline } from "#client/editor/note_views/shared_notes.ts";
import { getOrCreateDailyDocument, today } from "#client/model/daily/daily_documents.ts";
import { toDayText } from "#client/model/todos/calendar_days.ts";
import { singletonKey } from "#client/model/zib/derived_fields.ts";
import { findSharedNote, isShared, sharedLine, sharedName } from "#client/model/zib/shared_text.ts";
import { findZibsBySingletonKey } from "#client/model/zib/zib_by_key.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { translate } from "#client/runtime/translate.ts";
import { searchRows } from "#client/search/search.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { getTinygraphForCurrentKB } from "#client/storage/tinygraph/tiny_graph_cache.ts";
import { countWords, firstWords, MOST_WORDS, NOTES_ON_SOURCE } from "../contexts/context_text.ts";
import { documentOf, linesAround } from "../contexts/place_of_note.ts";
import { describeSource } from "../contexts/source_names.ts";
import { agentWindow } from "../needs.ts";
import { describeDayTaken, parseDateBound } from "./date_bounds.ts";
import { findQuotes } from "./find_quotes.ts";
import { readPages, wordsByPage } from "./source_words.ts";
import { describeTagged } from "./tagged_notes.ts";
import { type AIAgentToolHandler, makeToolErrorResult, timestampsOf } from "./tool_handler.ts";

const { DailyDocument, UploadedFile } = BuiltInPowerupCode;
const MOST_LINES = 5000;
const HITS_OF_A_QUERY = 100;
const MOST_EDITED_DOCUMENTS = 100;

const ids = z.object({ ids: z.array(z.string()) });

const textsOfDocument = ({ content, tagged_notes }: Record<string, unknown>) => [content, tagged_notes];

/**
 * One handler stands behind read_docs, read_docs_raw and read_folders_raw, so a change here
 * reaches all three.
 */
const readDocuments: AIAgentToolHandler<z.infer<typeof ids>> = {
  args: ids,
  async execute({ ids }) {
    // An id given twice is read once, which also keeps it from taking two shares of the word
    // budget. Ids that aren't found are dropped silently, and the error comes only when none is
    // left.
    const found = (await Promise.all([...new Set(ids)].map((id) => findSharedNote(id)))).filter((zib) => !!zib);
    return found.length > 0
      ? { result: await readAll(found, "documents") }
      : makeToolErrorResult("Documents not found.");
  },
  sourceTexts: ({ documents = [] }) => documents.flatMap(textsOfDocument),
};

/** What the model reads the user's notes with. None of these writes, and private notes don't exist for them. */
export const readingTools: Readonly<Record<string, AIAgentToolHandler>> = {
  see_context: {
    args: z.object({}),
    execute: async (_, { contextText }) => ({ result: { ok: true, context: contextText } }),
    sourceTexts: ({ context }) => [context],
  },

  read_docs: readDocuments,
  read_docs_raw: readDocuments,
  read_folders_raw: readDocuments,

  read_open_documents: {
    args: z.object({}),
    async execute() {
      const found = await Promise.all(
        agentWindow()
          .openDocumentIds()
          .map((id) => findSharedNote(id)),
      );
      // Unlike read_docs, this gives an empty list and no error when no document is open.
      return {
        result: await readAll(
          found.filter((zib) => !!zib),
          "open_documents",
        ),
      };
    },
    sourceTexts: ({ open_documents = [] }) => open_documents.flatMap(textsOfDocument),
  },

  see_text_around_zib: {
    args: z.object({ id: z.string() }),
    async execute({ id }) {
      const zib = await findSharedNote(id);
      if (!zib) return makeToolErrorResult("Zib not found.");
      const document = await documentOf(zib);
      return {
        result: {
          ok: true,
          zib_id: zib._id,
          bullet_text: sharedName(zib),
          ...timestampsOf(zib, "matched_zib"),
          ...(await namesOf(document)),
          surroundingText: await linesAround(zib),
        },
      };
    },
    sourceTexts: ({ surroundingText }) => [surroundingText],
  },

  search_docs: {
    args: z.object({
      queries: z.array(z.string()).min(1),
      sort: z.enum(["ranking", "created_at", "updated_at"]).default("ranking"),
    }),
    async execute({ queries, sort }) {
      // A set keeps the order of first insertion. As the queries run one after another, the hits
      // of the first query stand before those that only a later one found, and a note found by
      // both is kept once.
      const zibIds = new Set<string>();
      for (const query of queries) {
        for (const hit of await searchRows(query, { numResults: HITS_OF_A_QUERY, filterPowerups: true })) {
          if (hit.type === "zib" && !hit.isPrivate) zibIds.add(hit.zibId);
        }
      }
      // The key is the document object itself, not its id, so two notes share a group only when
      // documentOf gives the same object for both.
      const groups = new Map<ZibObject, ZibObject[]>();
      for (const zib of await notes().findManyAsync([...zibIds])) {
        // The private flag of the search hit was checked above. Here the note itself is asked, and
        // notes without a name are left out as they would give the model nothing to read.
        if (!isShared(zib) || sharedName(zib) === "") continue;
        const document = await documentOf(zib);
        if (!groups.has(document)) groups.set(document, []);
        groups.get(document)!.push(zib);
      }
      // A document without a time counts as 0 and so comes last.
      const timeOf = (document: ZibObject) =>
        (sort === "created_at" ? document.lastDocCreatedTime() : document.lastDocUpdatedTime()) ?? 0;
      const [query = ""] = queries;
      // Only the first query is looked for in the open PDF. When nothing comes of it the value is
      // undefined, and spreading that adds no fields to the result.
      const openPdfMatch = await findInOpenPdf(query);
      const sorted = [...groups];
      // For "ranking" the groups stay in the order in which their first notes came up.
      if (sort !== "ranking") sorted.sort(([a], [b]) => timeOf(b) - timeOf(a));
      return {
        result: {
          ok: true,
          documents: await Promise.all(
            sorted.map(async ([document, matches]) => ({
              doc_id: document._id,
              document: sharedName(document),
              ...(await describeSource(document)),
              descendant_count: document.numDescendants(),
              matches: matches.map((zib) => `${sharedLine(zib)} ${idTag(zib._id)}`),
            })),
          ),
          ...openPdfMatch,
        },
      };
    },
    sourceTexts: ({ documents = [], pdf_text }) => [
      ...documents.flatMap(({ matches }: { matches?: unknown[] }) => matches ?? []),
      pdf_text,
    ],
  },

  read_pdf: {
    args: z.object({ id: z.string(), from: z.number().int(), to: z.number().int() }),
    async execute({ id, from, to }) {
      const pdf = await findSharedNote(id);
      if (!pdf) return makeToolErrorResult("Document not found.");
      if (!pdf.hasPowerup(UploadedFile)) return makeToolErrorResult("Document is not an uploaded PDF source.");
      return { result: { ok: true, ...(await namesOf(pdf)), ...(await readPages(pdf, from, to)) } };
    },
    sourceTexts: ({ pdf_text }) => [pdf_text],
  },

  find_quotes: {
    args: z.object({ id: z.string(), queries: z.array(z.string()).min(1) }),
    async execute({ id, queries }) {
      const document = await findSharedNote(id);
      if (!document) return makeToolErrorResult("Document not found.");
      // The words of the source go first. If there are none by page, the outline of the notes is
      // searched instead, and the quotes still come back as pdf_text, the field that sourceTexts
      // reads.
      const text = (await wordsByPage(document)) || (await readSharedOutline(document, MOST_LINES)).text;
      const quotes = findQuotes(text, queries);
      if (quotes === "") return makeToolErrorResult("No passage with these words was found.");
      return { result: { ok: true, ...(await namesOf(document)), search_queries: queries, pdf_text: quotes } };
    },
    sourceTexts: ({ pdf_text }) => [pdf_text],
    getResultSummary: ({ search_queries }) =>
      Array.isArray(search_queries)
        ? translate("Searched file for {{queries}}", { queries: search_queries.map((each) => `'${each}'`).join(", ") })
        : undefined,
  },

  list_edited_docs: {
    args: z.object({ from: z.string(), to: z.string() }),
    async execute({ from, to }) {
      const [start, end] = await Promise.all([parseDateBound(from, "start"), parseDateBound(to, "end")]);
      // Compared with undefined and not tested for falsiness, because 0 is a valid time.
      if (start === undefined || end === undefined) {
        return makeToolErrorResult(
          'Could not parse date range. Use YYYY-MM-DD, full ISO, or natural-language dates like "today" and "3 days ago".',
        );
      }
      const graph = getTinygraphForCurrentKB();
      // The graph has to be loaded before it is asked for the edited documents.
      await graph.waitUntilLoaded();
      const range = [new Date(start).toISOString(), new Date(end).toISOString()] as const;
      const edited = await notes().findManyAsync(await graph.get_documents_edited_in_date_range(...range));
      // Notes that aren't shared are dropped before the counting, so truncated_count doesn't give
      // away that they exist.
      const shared = edited.filter(isShared);
      // Sorting has to come before the cut to MOST_EDITED_DOCUMENTS, so that the oldest are the
      // ones left out. Of 120 shared documents the newest 100 are listed and truncated_count is
      // 20.
      shared.sort((a, b) => (b.lastDocUpdatedTime() ?? 0) - (a.lastDocUpdatedTime() ?? 0));
      return {
        result: {
          ok: true,
          start_iso_date: range[0],
          end_iso_date: range[1],
          searched_start_label: from,
          searched_end_label: to,
          documents: await Promise.all(shared.slice(0, MOST_EDITED_DOCUMENTS).map(namesOf)),
          truncated_count: Math.max(0, shared.length - MOST_EDITED_DOCUMENTS),
          guidance: "Use read_docs with any returned document_id to inspect those documents in detail.",
        },
      };
    },
    getResultSummary: summaryOfEditedDocuments,
  },

  read_daily_doc: {
    args: z.object({ date: z.string() }),
    async execute({ date }) {
      // Here people mostly plan.
      const time = await parseDateBound(date, "start", today(), "near");
      if (time === undefined) {
        return makeToolErrorResult(
          'Could not parse date. Use ISO (for example "2026-02-16") or relative dates like "today" or "yesterday".',
        );
      }
      const asked = new Date(time);
      // The comparison below is between two day texts, so it rests on how the texts of toDayText
      // sort. Today takes the first branch, together with the days to come.
      const day = toDayText(asked);
      // What is planned can be written there. Of past days nobody wants an empty page.
      const pages =
        day >= toDayText(today())
          ? [await getOrCreateDailyDocument(asked)]
          : await findZibsBySingletonKey(currentKnowledgeBaseId(), singletonKey(DailyDocument, day));
      // Either branch gives a list, so one check serves both: the first page that exists and is
      // shared.
      const document = pages.find((page) => page && isShared(page));
      if (!document) return makeToolErrorResult("There is no daily document for that date.");
      return {
        result: { ok: true, ...(await namesOf(document)), resolved_date: describeDayTaken(date, asked, today()) },
      };
    },
    getResultSummary: ({ document_name }) =>
      translate("Loaded daily document: {{documentName}}", { documentName: document_name }),
    getShownNote: ({ document_id }) => document_id,
  },
};

/**
 * Works from the finished result. In English, 100 documents from "3 days ago" to "today" with 20
 * left out give "Found 100 edited documents (from 3 days ago to today), 20 older documents
 * truncated". A result without a list of documents has no summary.
 */
function summaryOfEditedDocuments(result: Record<string, unknown>): string | undefined {
  const { documents, truncated_count: cut, searched_start_label: from, searched_end_label: to } = result;
  if (!Array.isArray(documents)) return undefined;
  const numDocs = documents.length;
  const found =
    numDocs === 1
      ? translate("Found 1 edited document")
      : translate("Found {{numDocs,number}} edited documents", { numDocs });
  const dates = { startDate: String(from), endDate: String(to) };
  // The labels are the words the model asked with, not the resolved dates. If both are "today",
  // the range is just "today".
  const range = from === to ? dates.startDate : translate("from {{startDate}} to {{endDate}}", dates);
  // A missing count becomes NaN and then 0, so nothing is said of truncated documents.
  const numTruncated = Number(cut) || 0;
  return [
    from && to ? `${found} (${range})` : found,
    ...(numTruncated > 0 ? [translate("{{numTruncated,number}} older documents truncated", { numTruncated })] : []),
  ].join(", ");
}

/** The user may look at the passage just now. Its sentences have numbers, by which the model cites them. */
async function findInOpenPdf(query: string): Promise<Record<string, unknown> | undefined> {
  // A query such as "**" has no words to look for, so it stops here before any document is
  // fetched.
  if (query.replaceAll("*", "").trim() === "") return undefined;
  const open = await Promise.all(
    agentWindow()
      .openDocumentIds()
      .map((id) => findSharedNote(id)),
  );
  // With several PDFs open, the first in the order of openDocumentIds is searched and the others
  // are not.
  const pdf = open.find((zib) => zib?.hasPowerup(UploadedFile));
  if (!pdf) return undefined;
  const pdf_text = findQuotes(await wordsByPage(pdf), [query]);
  if (pdf_text === "") return undefined;
  const explanation =
    "This came from a PDF open on the screen. If you answer using these quotes, include the numbered citation tags from them as <citation>n</citation> on the relevant factual statements. If you need surrounding context, inspect the nearby pages with read_pdf before answering.";
  return { ...(await namesOf(pdf)), pdf_text, explanation };
}

/**
 * A function and not a constant, so that each use takes the collection of the knowledge base that
 * is current then.
 */
const notes = () => getZibCollection(currentKnowledgeBaseId());

/**
 * Spread into the results of many tools. The summaries read document_name from it, and the daily
 * page is shown by its document_id, so these names can't change here alone.
 */
async function namesOf(document: ZibObject) {
  return {
    document_id: document._id,
    document_name: sharedName(document),
    ...(await describeSource(document)),
    ...timestampsOf(document, "document"),
  };
}

const MOST_BACKLINKS = 30;

/** Where a note stands, what it is tagged with, and which others speak of it. */
async function surroundingsOf(zib: ZibObject) {
  // The three lookups don't depend on each other and run side by side. Backlinks are made distinct
  // before the cut, so 30 different notes are fetched at most. Those that aren't shared fall out
  // afterwards: with 5 such among the 30, the model sees 25 and isn't told of the rest.
  const [ancestors, tags, backlinks] = await Promise.all([
    zib.getAncestorsAsync(),
    zib.typeParentZibAsync(),
    zib.referencedZibIdsAsync().then((ids) => notes().findManyAsync([...new Set(ids)].slice(0, MOST_BACKLINKS))),
  ]);
  const namesOfShared = (zibs: readonly ZibObject[]) =>
    zibs.filter((each) => each !== zib && isShared(each)).map((each) => `${sharedName(each)} ${idTag(each._id)}`);
  return {
    document_hierarchy: namesOfShared(ancestors),
    document_tags: namesOfShared(tags),
    backlinks: namesOfShared(backlinks),
  };
}

async function readAll(zibs: readonly ZibObject[], name: "documents" | "open_documents") {
  // Each document gets an equal share, and what a short one leaves over is not passed on. If the
  // limit were 9000 words, three documents would get 3000 each. With no documents the division
  // gives Infinity, which then goes unused.
  const budget = Math.max(1, Math.floor(MOST_WORDS / zibs.length));
  const truncated: { document_id: string; title: string }[] = [];
  const read = await Promise.all(
    zibs.map(async (zib) => {
      const outline = await readSharedOutline(zib, MOST_LINES);
      // A PDF is read by its pages.
      const words = zib.hasPowerup(UploadedFile) ? "" : await wordsByPage(zib);
      // The words of the source stand before the user's notes on it, so when the share runs out it
      // is the notes that are cut first.
      const { text: content, isCut } = firstWords(
        words ? `${words}\n\n${NOTES_ON_SOURCE}\n${outline.text}` : outline.text,
        budget,
      );
      const title = sharedName(zib);
      // Either limit counts as a cut, the words of the share or the lines of the outline. The
      // documents are read side by side, so this list is in the order in which they get here,
      // which may differ from the order of the result.
      if (isCut || outline.isCut) truncated.push({ document_id: zib._id, title });
      // Tagged notes get what the content has left of the share, so the content has to be cut
      // before this.
      const tagged = await describeTagged(zib, budget - countWords(content));
      return { ...(await namesOf(zib)), title, content, ...tagged, ...(await surroundingsOf(zib)) };
    }),
  );
  // The advice helps because a document fetched alone gets the whole of MOST_WORDS instead of a
  // share.
  const guidance =
    "One or more documents were truncated. Fetch a truncated document individually with read_docs using ids set to just that document to see its full content.";
  return { ok: true, [name]: read, ...(truncated.length > 0 && { truncated_documents: truncated, guidance }) };
}
