/*
 * Draws the inside of a pending card: the text, table, notes or to-do that a press would write,
 * tag or delete. Proposal picks the component by the kind of card. Drafts are first read into
 * lines by the same module that does the writing, then fitted for the card and drawn as nested
 * bullets, while cells and titles are read one text at a time. Notes are looked up by their ids as
 * they are now, so a component must cope with one that is gone. Reading is asynchronous, and until
 * it is done the places stay empty.
 */
import { type ReactElement, useEffect, useState } from "react";
import type { CopiedLine } from "#client/editor/clipboard/copied_lines.ts";
import { RichTextViewer } from "#client/editor/line/rich_text_viewer.tsx";
import { parseDayText } from "#client/model/todos/calendar_days.ts";
import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { getInterfaceLocale, translate } from "#client/runtime/translate.ts";
import { Checkbox } from "#client/ui/controls/checkbox.tsx";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { documentOf } from "../contexts/place_of_note.ts";
import type { AgentCard, TableColumn, WrittenProposal } from "../drafts/agent_card.ts";
import { linesOnCard, textOnCard } from "../drafts/text_on_card.ts";
import { NoteLink, useNoteName } from "./note_link.tsx";

/** What a press would write, as the notes are now. */
export function Proposal({ card }: { card: AgentCard & WrittenProposal }): ReactElement | null {
  switch (card.kind) {
    case "create_document":
    case "append_to_document":
      return <DraftText card={card} />;
    case "replace_zib":
      return <NewText card={card} />;
    case "delete":
      return <WhatGoes zibId={card.zibId} />;
    case "tag":
      return (
        <ul className="flex max-h-96 flex-col gap-2 overflow-y-auto">
          {card.zibIds.map((zibId) => (
            <TagPreviewZibRow key={zibId} zibId={zibId} />
          ))}
        </ul>
      );
    case "todo":
      return (
        <div className="flex flex-wrap gap-x-2">
          <b>
            <AgentText card={card} text={card.title} />
          </b>
          {card.dueDay && (
            <span className="zq-clr-content-secondary">
              {parseDayText(card.dueDay)?.toLocaleDateString(getInterfaceLocale(), { dateStyle: "medium" })}
            </span>
          )}
        </div>
      );
    // The heading says it all.
    case "user_name":
      return null;
    case "simple_table":
      return <TableText rows={card.rows} cell={(text) => <AgentText card={card} text={text} />} />;
    case "tag_table": {
      // The first column holds the names of the rows, so its heading comes along here but is
      // skipped when the cells are looked up.
      const names = card.columns.map(({ name }) => name);
      // A cell is one text or a list of them, and a missing one becomes empty through the default.
      // So ["a", "b"] reads "a, b", "a" stays "a", and undefined gives "".
      const textOf = (cell: string | readonly string[] = "") => [cell].flat().join(", ");
      // Cells are found by the name of their column, not by their place. With the columns Term,
      // Kind and Use, a row named "Na" with only Use set to "salt" becomes ["Na", "", "salt"], so
      // the values stay under their headings.
      const rows = card.rows.map(({ name, cells }) => [name, ...names.slice(1).map((each) => textOf(cells[each]))]);
      return (
        <>
          <TableText rows={[names, ...rows]} cell={(text) => <AgentText card={card} text={text} />} />
          <TableColumnsPreview columns={card.columns} />
        </>
      );
    }
  }
}

function TagPreviewZibRow({ zibId }: { zibId: string }): ReactElement {
  const { zib } = useNoteName(zibId);
  // Runs again once the note is found, as there is no document to look for before that. The line
  // that names the document is left out for a note that is a document itself.
  const document = useAsync(async () => zib && documentOf(zib), [zib]);
  const isDocument = zib?.isTaggedAsDocument();
  return (
    <li>
      <div className="font-medium text-[11px] uppercase tracking-wide zq-clr-content-tertiary">
        {isDocument ? translate("Document") : translate("Bullet")}
      </div>
      <NoteLink zibId={zibId} />
      {!isDocument && document && document !== zib && (
        <div className="text-ui zq-clr-content-secondary">
          {translate("In {{documentName}}", { documentName: titleOrUntitled(document) })}
        </div>
      )}
    </li>
  );
}

/** What a press sets up beside the cells. Filling by AI costs something. */
function TableColumnsPreview({ columns }: { columns: readonly TableColumn[] }): ReactElement | null {
  // Columns without any setting worth telling drop out. If none remains, the whole list is left
  // out.
  const told = columns.flatMap((column) => {
    const settings = settingsOf(column);
    return settings.length > 0 ? [{ name: column.name, settings }] : [];
  });
  if (told.length === 0) return null;
  return (
    <dl className="mt-3 flex flex-col gap-1 text-ui">
      {told.map(({ name, settings }) => (
        <div key={name}>
          <dt className="inline font-medium">{name}</dt>
          <dd className="inline zq-clr-content-secondary">: {settings.join(" · ")}</dd>
        </div>
      ))}
    </dl>
  );
}

function settingsOf(column: TableColumn): string[] {
  const { type, options = [], cardDirection } = column;
  // Plain text has an empty name on purpose: it counts as no kind below, just like a column
  // without a type, and so is not mentioned.
  const choice = { single_select: translate("One choice"), multi_select: translate("Several choices"), text: "" };
  const kind = type && choice[type];
  const cards = {
    forward: translate("Flashcards"),
    backward: translate("Flashcards, backward"),
    both: translate("Flashcards in both directions"),
  };
  // The order here is the order on the card. A single_select column with the options A and B that
  // is filled by AI gives "One choice (A, B)" and "Filled by AI". The direction counts only where
  // flashcards are on, and is forward if none is given.
  return [
    ...(kind ? [options.length > 0 ? `${kind} (${options.join(", ")})` : kind] : []),
    ...(column.shouldAIAutofill ? [translate("Filled by AI")] : []),
    ...(column.shouldEnableCards ? [cards[cardDirection ?? "forward"]] : []),
    ...(column.shouldEnableTTS ? [translate("Read aloud")] : []),
  ];
}

function NewText({ card }: { card: Draft & { kind: "replace_zib" } }): ReactElement {
  const { zib } = useNoteName(card.zibId);
  const { key, value } = zib ?? {};
  // Reads the present line again when the note or the list of pictures changes. The initial list
  // is empty, so present is undefined at first and the struck line stays blank until the text is
  // ready.
  const [present] = useAsync(
    async () => linesOnCard([{ key: key ?? [], value: value ?? undefined, children: [] }], card.images),
    [key, value, card.images],
    [],
  );
  return (
    <>
      {zib ? (
        <p className="mb-1 flex flex-wrap gap-x-2 zq-clr-content-tertiary line-through">
          {present && <BothSides line={present} />}
        </p>
      ) : (
        <p className="mb-1">{translate("This bullet is gone.")}</p>
      )}
      <DraftText card={card} present={zib} />
    </>
  );
}

/** There is no second question, so this one says how much goes. */
function WhatGoes({ zibId }: { zibId: string }): ReactElement {
  // The note may have been deleted since the proposal was made, so that is told instead of a
  // count.
  const { name, zib } = useNoteName(zibId);
  if (!zib) return <p>{translate("This bullet is gone.")}</p>;
  // Counts what lies below at any depth, without the note itself. At 0 neither the comma nor a
  // count appears, so only the name is left.
  const numZibs = zib.numDescendants();
  return (
    <p>
      <b>{name}</b>
      {numZibs > 0 && ", "}
      {numZibs === 1 && translate("with 1 bullet below it")}
      {numZibs > 1 && translate("with {{numZibs,number}} bullets below it", { numZibs })}
    </p>
  );
}

type Draft = Extract<AgentCard, { markdownText: string }>;

/** `present`: the line that it changes. */
function DraftText({ card, present }: { card: Draft; present?: ZibObject }): ReactElement {
  // Empty until the first reading is done, for which Lines draws nothing.
  const [lines, setLines] = useState<readonly CopiedLine[]>([]);
  const { key, value } = present ?? {};
  useEffect(() => {
    // Belongs to one run of the effect. If the card or the note changes while the draft is still
    // being read, the cleanup turns it off, so a slow older reading cannot replace the newer one.
    let isCurrent = true;
    // The present line is passed only if there is one, and its value only if it has one. For
    // drafts that make new lines, linesOfCard gets undefined in its place.
    void import("../drafts/write_card.ts")
      .then(({ linesOfCard }) => linesOfCard(card, key ? { key, ...(value && { value }) } : undefined))
      .then((read) => linesOnCard(read, card.images))
      .then((shown) => isCurrent && setLines(shown));
    return () => {
      isCurrent = false;
    };
  }, [card, key, value]);
  return <Lines lines={lines} place="" />;
}

/**
 * Calls itself for the children. An empty place marks the outermost list, which alone gets a
 * limited height and scrolls; the inner ones are indented instead.
 */
function Lines({ lines, place }: { lines: readonly CopiedLine[]; place: string }): ReactElement | null {
  if (lines.length === 0) return null;
  return (
    <ul className={place === "" ? "max-h-96 overflow-y-auto" : "ms-2 border-s ps-3"}>
      {lines.map((line, i) => {
        const { children, kind } = line;
        // Builds a path from the positions: the third line at the top is ".2", and its first child
        // ".2.0". Texts would not do as keys, since two lines may read the same.
        const id = `${place}.${i}`;
        // A table takes the place of the whole line, so this returns before the bullet and the
        // text are drawn.
        if (kind?.table) {
          return (
            <li key={id} className="py-1">
              <TableText
                rows={kind.table.map(({ cells }) => cells)}
                cell={(text) => <RichTextViewer richText={[text].flat()} />}
              />
            </li>
          );
        }
        // The checkbox only shows how the to-do would stand. It is disabled, and its handler does
        // nothing.
        return (
          <li key={id} className="py-0.5">
            <div className="flex items-baseline gap-2">
              {kind?.todo ? (
                <Checkbox
                  disabled
                  checked={kind.todo === "done"}
                  onChange={() => {}}
                  aria-label={translate("To-do")}
                  className="mt-0.5 self-start"
                />
              ) : (
                <span aria-hidden className="size-[7px] shrink-0 rounded-full border-[1.5px] zq-clr-border-accent" />
              )}
              <div className="flex min-w-0 flex-wrap gap-x-2">
                <BothSides line={line} />
              </div>
            </div>
            <Lines lines={children} place={id} />
          </li>
        );
      })}
    </ul>
  );
}

/**
 * The arrow appears only with a value that has content, so a null or empty one leaves just the
 * key.
 */
function BothSides({ line }: { line: { key?: RichText | null; value?: RichText | null } }): ReactElement {
  return (
    <>
      <RichTextViewer richText={line.key ?? []} />
      {line.value && line.value.length > 0 && (
        <>
          <span className="zq-clr-content-tertiary">→</span>
          <RichTextViewer richText={line.value} />
        </>
      )}
    </>
  );
}

/** A text of one line, with the notes that it names. */
function AgentText({ card: { knowledgeBaseId }, text }: { card: AgentCard; text: string }): ReactElement {
  // Names of notes are looked up in the knowledge base of the card, which need not be the one that
  // is open. The text is read again if either of the two changes, and nothing is shown until the
  // first reading is done.
  const shown = useAsync(
    async () => textOnCard(await (await import("../drafts/write_table.ts")).readCell(text, knowledgeBaseId), []),
    [text, knowledgeBaseId],
    [],
  );
  return <RichTextViewer richText={shown} />;
}

/**
 * The type of a cell is left open, as tables of the agent hold plain strings and those in drafts
 * hold rich text. The caller says through cell how one is drawn.
 */
interface TableTextProps<Text> {
  rows: readonly (readonly Text[])[];
  cell(text: Text): ReactElement;
}

function TableText<Text>({ rows, cell }: TableTextProps<Text>): ReactElement {
  // The first row becomes the heading. Without any rows the default gives an empty heading, not an
  // error.
  const [head = [], ...others] = rows;
  // The position serves as the key, because several cells of a row may hold the same text, often
  // an empty one.
  const placed = (cells: readonly Text[]) => cells.map((text, i) => ({ id: `${i}`, text: cell(text) }));
  return (
    <div className="max-h-96 overflow-auto">
      <table className="text-ui">
        <thead>
          <tr>
            {placed(head).map(({ id, text }) => (
              <th key={id} className="border px-2 py-1 text-start font-medium">
                {text}
              </th>
            ))}
          </tr>
        </thead>
        <tbody>
          {others.map((cells, row) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: a preview never changes
            <tr key={row}>
              {placed(cells).map(({ id, text }) => (
                <td key={id} className="border px-2 py-1">
                  {text}
                </td>
              ))}
            </tr>
          ))}
        </tbody>
      </table>
    </div>
  );
}
