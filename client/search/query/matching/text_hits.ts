import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { X_NUMBER_ID, Y_LAST_LOCAL_TIME } from "#client/records/document_fields.ts";
import { inSmallLetters } from "#client/runtime/values/texts.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import type { KnowledgeBaseId } from "#client/storage/ids/knowledge_base_id.ts";
import { getSearchEngine } from "../../search_engine.ts";

/** Searches wait while the server reads, so it reads the table in parts. */
const ROWS_AT_ONCE = 100_000;
/** What was edited is in memory. The index has it soon after, but not at once. */
const INDEX_IS_BEHIND_MS = 5 * 60_000;

/**
 * The notes whose texts may hold this text, wherever in a word it stands, found in the texts of the search index. A few
 * too many: case and what lies between references are left to whoever reads the notes.
 */
export async function notesThatMayHold(
  text: string,
  knowledgeBaseId: KnowledgeBaseId,
  among?: readonly number[],
): Promise<Set<number>> {
  const collection = getZibCollection(knowledgeBaseId);
  const hits = new Set<number>();
  const since = collection.hasDatabaseStore ? currentTimeMs() - INDEX_IS_BEHIND_MS : 0;
  collection.ReactiveStore.forEveryRawDoc((document) => {
    if ((document[Y_LAST_LOCAL_TIME] ?? since) >= since && document[X_NUMBER_ID]) hits.add(document[X_NUMBER_ID]);
  });
  if (!collection.hasDatabaseStore) return hits;
  const patterns = likePatterns(text);
  const test = patterns.map(() => "key LIKE ? ESCAPE '\\' OR value LIKE ? ESCAPE '\\'").join(" OR ");
  const { db } = await getSearchEngine(knowledgeBaseId);
  const read = async (query: string, values: (string | number)[]) =>
    (await db.run({ type: "usual", values: [{ text: query, values }] }))[0][0];
  if (among) {
    const isGiven = "x IN (SELECT value FROM json_each(?))";
    const values = [JSON.stringify(among), ...patterns.flatMap((pattern) => [pattern, pattern])];
    const { found } = await read(
      `SELECT json_group_array(x) AS found FROM search_row WHERE ${isGiven} AND (${test})`,
      values,
    );
    return new Set([...hits, ...JSON.parse(found as string)]);
  }
  // Aliases have greater numbers.
  const { last } = await read("SELECT max(x) AS last FROM search_row WHERE alias IS NULL", []);
  for (let from = 0; from <= Number(last); from += ROWS_AT_ONCE) {
    const values = [from, from + ROWS_AT_ONCE, ...patterns.flatMap((pattern) => [pattern, pattern])];
    const { found } = await read(
      `SELECT json_group_array(x) AS found FROM search_row WHERE x >= ? AND x < ? AND (${test})`,
      values,
    );
    for (const zib of JSON.parse(found as string)) hits.add(zib);
  }
  return hits;
}

/** The database knows only the capitals of ASCII, so that other words are looked for in their usual forms. */
function likePatterns(text: string): string[] {
  const trimmed = text.trim();
  const hasLetters = /[\p{L}\p{N}]/u.test(trimmed);
  const lower = trimmed.toLowerCase();
  const forms =
    trimmed.search(/[^\0-\x7f]/) < 0
      ? [trimmed]
      : [trimmed, lower, trimmed.toUpperCase(), lower.replace(/^./u, (first) => first.toUpperCase())];
  // Neither the database nor these forms know how each word of a name begins: "Иван Петров", "İstanbul".
  const small = inSmallLetters(trimmed);
  const withOpenBeginnings = small.replace(/(?<![\p{L}\p{M}\p{N}])(?:i|(?![a-z])\p{L})(?=[\p{L}\p{M}]{2})/gu, " ");
  if (withOpenBeginnings !== small) forms.push(withOpenBeginnings);
  const toPattern = (form: string) =>
    hasLetters ? form.replace(/[^\p{L}\p{N}\p{M}]+/gu, "%") : form.replace(/[\\%_]/g, "\\$&");
  return [...new Set(forms.map((form) => `%${toPattern(form)}%`))];
}
