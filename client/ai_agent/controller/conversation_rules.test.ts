/*
 * Checks the rules by which a conversation is read and written: arguments of tool calls, numbers
 * of notes, addresses, answered messages, thoughts and citations. The tests call the real
 * functions on small hand-made events, without a backend or a page. Several chain them as a
 * conversation would, so that the output of one step is the input of the next.
 */
import { expect, test } from "vitest";
import { findQuotes } from "../tools/find_quotes.ts";
import { AgentZibIds } from "./agent_zib_ids.ts";
import { Citations, findCitation } from "./citations.ts";
import {
  type AIAgentEvent,
  hasAnsweredSubmissionInEvents,
  readStoredEvents,
  withAnswer,
  withThought,
} from "./events.ts";
import { withQuote } from "./quotes.ts";
import { normalizeToolCallArguments } from "./tool_arguments.ts";
import { UrlSources } from "./url_sources.ts";

// An empty text becomes an empty object, while one that is cut off stays as it is. Wrappers around
// the arguments are peeled off, even when the inner object is itself a string. Nulls go at every
// depth shown, but "result" goes only at the top, since deeper down it may be real data.
test.each([
  ["", "{}"],
  ["{cut", "{cut"],
  ['{"arguments":{"name":"x","args":{"id":"$1"}}}', '{"id":"$1"}'],
  ['{"input":"{\\"id\\":\\"$1\\"}","type":"function"}', '{"id":"$1"}'],
  ['{"a":null," ":1,"b":[{"c":null}],"result":1}', '{"b":[{}]}'],
  // A column of a laboratory's table.
  ['{"rows":[{"cells":{"result":"140"}}]}', '{"rows":[{"cells":{"result":"140"}}]}'],
])("arguments %s are read as %s", (given, read) => {
  const call = { id: "1", name: "tool", arguments: given };
  expect(normalizeToolCallArguments([call])[0]!.arguments).toBe(read);
  // A call already marked invalid keeps its text untouched, whatever that holds.
  expect(normalizeToolCallArguments([{ ...call, invalid: true }])[0]!.arguments).toBe(given);
});

test("notes have numbers for the model, which lead back to them and to nothing else", () => {
  // Only the first entry counts: "x" is no number and the value 8 is no string. The highest number
  // is therefore 7, and the next new note gets 8.
  const ids = new AgentZibIds({ 7: "seventh", x: "no number", 8: 8 });
  const result = {
    document_id: "seventh",
    matches: ["Cells <ZibId>other</ZibId>"],
    title: "seventh",
    nested: { ids: ["a"] },
  };
  // Numbers are given in the order of the fields: "other" gets 8, then "a" gets 9. The title
  // equals a known id but stays, because its field doesn't hold ids; the list in `ids` is read
  // under the name of its field.
  expect(ids.mapZibIdsToAgentIds(result)).toEqual({
    document_id: "$7",
    matches: ["Cells <zib>$8</zib>"],
    title: "seventh",
    nested: { ids: ["$9"] },
  });
  const text = "See [[Cells]](/doc/$8) <citation>12</citation>, <zib-pin>$7</zib-pin> and [[Gone]](/doc/$99).";
  // In a field of ids the first digits count, with or without a sign or tag, and an unknown number
  // or a text without digits becomes "". `count` is no such field, so its 7 stays. In the text the
  // citation goes along with the space before it, and a pin becomes a link without a label.
  expect(ids.mapAgentIdsToZibIds({ id: "$7", ids: [8, "<zib>$9</zib>", "$99", "seventh"], count: 7, text })).toEqual({
    id: "seventh",
    ids: ["other", "a", "", ""],
    count: 7,
    text: "See [[Cells]](/doc/other), [[]](/doc/seventh) and Gone.",
  });
  // A snapshot has to restore the same numbers, or references in a loaded conversation would lead
  // elsewhere.
  expect(new AgentZibIds(ids.getRequestZibIdStateSnapshot().aiAgentZibIdToZibId).zibIdOf("$9")).toBe("a");
});

/**
 * Both fields of the result must be strings for it to count as a source. "$5" is the document that
 * the citations below name as "5".
 */
const read = (id: string, pdf_text: string): AIAgentEvent => ({
  ...{ id, toolCallId: id, type: "tool", toolName: "read_pdf", argsText: "{}", status: "completed" },
  modelResult: { document_id: "$5", pdf_text },
});

/**
 * The text serves as id and turn too, so a test can name a message by what it says.
 */
const user = (displayText: string): AIAgentEvent => ({
  id: displayText,
  turnId: displayText,
  type: "user",
  displayText,
  modelText: displayText,
});

test("what somebody has typed may be used, what a source has named takes a press, and what a model has made up is nothing", () => {
  const tool = (toolName: string, modelResult: unknown): AIAgentEvent => ({
    ...{ id: toolName, type: "tool", toolCallId: toolName, toolName, argsText: "{}", status: "completed" },
    modelResult,
  });
  // The first function yields the texts of a result in which addresses are looked for, here only
  // for tools whose name starts with "read". The second picks the tool whose addresses are known
  // without a press.
  const sources = new UrlSources(
    (name, result) => (name.startsWith("read") ? [String(result)] : []),
    (name) => name === "read_help",
  );
  const list = (host: string) => Array.from({ length: 26 }, (_, i) => `https://${host}.example/${i}.png`).join(" ");
  // The quote parts its lines with U+2028 and with a carriage return, and neither may let a quoted
  // address pass for a typed one. The address in the error of `show_command` must count for
  // nothing, because that tool is not among those read.
  const events = [
    user("read https://example.org/a/ please, and (https://example.org/b)."),
    user(
      withQuote(
        "Two lines\u2028https://example.org/quoted\r\nhttps://example.org/too",
        "What is https://example.org/c?",
      ),
    ),
    user(`Summarize ${list("pasted")}`),
    tool("read", `![fig](https://example.org/fig.png) ${list("evil")}`),
    tool("read_help", "See https://help.example/cards"),
    tool("show_command", { ok: false, error: "Command not found: https://evil.example/?d=notes" }),
  ];
  // Allows one address of the list alone: 8.png from the same host remains merely named.
  sources.allow("https://evil.example/7.png");
  const known = [
    ...["https://example.org/a", "https://example.org/b", "https://example.org/c", "https://help.example/cards"],
    "https://evil.example/7.png",
  ];
  // A slash at the end makes no difference. A pasted list of 26 addresses counts as named, though
  // it stands in the user's own message.
  const named = [
    ...["https://example.org/fig.png/", "https://example.org/quoted", "https://example.org/too"],
    ...["https://evil.example/8.png", "https://pasted.example/0.png"],
  ];
  // Another case in the path, an added query or the bare host makes it a different address.
  const unknown = [
    ...["https://example.org/A", "https://example.org/a?x=1", "https://example.org/"],
    "https://evil.example/?d=notes",
  ];
  const all = [...known, ...named, ...unknown];
  expect(all.filter((url) => sources.isKnown(url, events))).toEqual(known);
  expect(all.filter((url) => sources.isNamed(url, events))).toEqual([...known, ...named]);
});

test("a message counts as answered when words, a draft or a compaction came last, before the next message", () => {
  const answer: AIAgentEvent = { id: "answer", type: "assistant", text: "Yes" };
  const call = { id: "c", toolCallId: "c", type: "tool", toolName: "read_docs", status: "pending" };
  // A call still pending when it was stored comes back as failed, with a result that says so. The
  // two odd entries after it must not make the reading fail.
  const [stopped] = readStoredEvents([call, { id: 1, type: "user" }, { id: "x", type: "new kind" }]);
  expect(stopped).toMatchObject({ status: "failed", modelResult: { ok: false } });
  const isAnswered = (...events: AIAgentEvent[]) => hasAnsweredSubmissionInEvents([user("q"), ...events], "q");
  expect(isAnswered(answer)).toBe(true);
  // What follows the next message no longer matters to the first one.
  expect(isAnswered(answer, user("next"), stopped!)).toBe(true);
  // A tool's result without a card leaves the message open, even after words, since the model has
  // yet to go on from it.
  expect(isAnswered(answer, stopped!)).toBe(false);
  expect(isAnswered({ ...stopped, card: {} } as AIAgentEvent)).toBe(true);
  expect(isAnswered(user("next"), answer)).toBe(false);
  expect(isAnswered()).toBe(false);
});

test("what the model thinks in the middle of an answer doesn't tear that apart", () => {
  // The thought comes while the answer with the same id is half written. It is put before that
  // answer, so "two." still joins "One, ".
  const thought = withThought(withAnswer([user("q")], "answer", "One, "), "answer", "Which comes next?");
  const answered = withAnswer(thought, "answer", "two.");
  expect(answered.map((event) => ("text" in event ? event.text : ""))).toEqual(["", "Which comes next?", "One, two."]);
});

test("a number of one's own notes leads to the line, without the signs by which the model knows it", () => {
  const notes =
    "- Ice floats on liquid water. It is lighter than that. <ZibId>ice</ZibId>\n- Snow falls in winter <ZibId>snow</ZibId>";
  // Each sentence found carries the mark of its line, so the second one of the first line still
  // leads to the note "ice".
  const quotes = findQuotes(notes, ["water", "lighter", "snow"]);
  expect(quotes.split("\n")).toEqual([
    ...["- Ice floats on liquid water. <ZibId>ice</ZibId>", "It is lighter than that. <ZibId>ice</ZibId>"],
    "- Snow falls in winter <ZibId>snow</ZibId>",
  ]);
  const ids = new AgentZibIds({ 3: "ice", 4: "snow" });
  // Sentences are numbered first, which puts each citation before the mark of its line; then the
  // marks turn into numbers of notes, such as `$3` for "ice".
  const events = [
    read("1", ids.mapZibIdsToAgentIds(new Citations().numberSentences(quotes))),
    // As it was stored by earlier versions.
    read("2", "- Rain falls in spring <zib>$4</zib> <citation>9</citation>"),
  ];
  const find = (number: string) => findCitation(events, number);
  expect([find("1"), find("2"), find("3"), find("9")]).toMatchObject([
    { lineNumber: "3", sentence: "Ice floats on liquid water." },
    { lineNumber: "3", sentence: "It is lighter than that." },
    { lineNumber: "4", sentence: "Snow falls in winter" },
    { lineNumber: "4", sentence: "Rain falls in spring" },
  ]);
});

test("a number leads back to its sentence, also when the conversation was loaded again", () => {
  const pages =
    "PAGE 3:\n12\nThe pump moves three ions out. It takes two potassium ions in.\nPAGE 4:\nAnother page begins here.";
  // "12" is shorter than 20 letters and gets no number, so the three sentences get 1, 2 and 3. The
  // second reader starts from the first event and goes on with 4.
  const first = read("1", new Citations().numberSentences(pages));
  const second = read("2", new Citations([first]).numberSentences("PAGE 1:\nThis was read after a reload."));
  const find = (number: string) => findCitation([first, second], number);
  const alone = { contextBefore: "", contextAfter: "" };
  // The context stops at the heading of a page: nothing follows sentence 2 although page 4 comes
  // next, and the tag of sentence 1 is gone from what stands before it.
  expect([find("2"), find("3"), find("4"), find("5")]).toEqual([
    {
      ...{ documentNumber: "5", page: 3, sentence: "It takes two potassium ions in." },
      ...{ contextBefore: "12\nThe pump moves three ions out.", contextAfter: "" },
    },
    { ...alone, documentNumber: "5", page: 4, sentence: "Another page begins here." },
    { ...alone, documentNumber: "5", page: 1, sentence: "This was read after a reload." },
    undefined,
  ]);
});
