/*
 * Shows the decks and tags of a package as two lists of checkboxes and starts the import of what
 * is ticked. AnkiSelector owns both sets of choices; ChoiceList only displays one and hands back a
 * new set after a click. The number of cards is worked out from both sets on each render, and the
 * same number labels the button and goes to onImport. While an import runs, the lists are inert
 * and the footer shows its progress.
 */
import { type ReactElement, useMemo, useRef, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { Checkbox } from "#client/ui/controls/checkbox.tsx";
import { Select } from "#client/ui/controls/select.tsx";
import { VirtualRows } from "#client/ui/display/virtual_rows.tsx";
import type { AnkiChoice } from "../anki/import_package.ts";
import type { AnkiPackageSummary } from "../anki/records.ts";
import { ImportProgress } from "./import_progress.tsx";
import { countChosen, deckRows, decksChosenAtFirst, tagRows, withRange } from "./package_choice.ts";

/**
 * In pixels. It has to match the class h-7 of a rendered row, which is 28 pixels at the usual root
 * font size, or the virtual rows would drift from their places.
 */
const ROW_HEIGHT = 28;

interface AnkiSelectorProps {
  summary: AnkiPackageSummary;
  /** Resolves when it has ended, however it did. */
  onImport(choice: AnkiChoice, cardCount: number, practisedCount: number, signal: AbortSignal): Promise<void>;
  onCancel(): void;
}

/** What of a package is wanted, and then how far its import is. The choice stands after one that was cancelled. */
export function AnkiSelector({ summary, onImport, onCancel }: AnkiSelectorProps): ReactElement {
  // The rows depend on the package alone, so ticking a box does not build them again.
  const [decks, tags] = useMemo(() => [deckRows(summary.decks), tagRows(summary.tags)], [summary]);
  // The function form runs on the first render only. Later renders keep what the user has ticked.
  const [deckIds, setDeckIds] = useState<ReadonlySet<string>>(() => decksChosenAtFirst(summary));
  // All tags start out ticked, so at first the decks alone narrow the choice.
  const [chosenTags, setChosenTags] = useState<ReadonlySet<string>>(() => new Set(tags.map(({ name }) => name)));
  const [keepsDeckOptions, setKeepsDeckOptions] = useState(false);
  // Serves as flag and handle at once: undefined while nothing runs, otherwise what the Cancel
  // button of the progress aborts.
  const [running, setRunning] = useState<AbortController>();
  // Both lists count together, so unticking a tag can lower the number of cards although the decks
  // stay the same.
  const { cards, withHistory } = countChosen(summary.groups, deckIds, chosenTags);

  const start = async () => {
    const controller = new AbortController();
    setRunning(controller);
    // isHistoryErased is only a first value here. The caller asks about the history after the
    // start and overrides it.
    const choice = { deckIds, tags: chosenTags, keepsDeckOptions, isHistoryErased: false };
    // Also runs when the caller returned early or the import was cancelled: the lists come back to
    // life with the choice untouched.
    await onImport(choice, cards, withHistory, controller.signal).finally(() => setRunning(undefined));
  };

  const isRunning = running !== undefined;
  return (
    <div className="flex min-h-0 flex-col text-ui">
      <div
        className={`grid min-h-0 pb-4 sm:grid-cols-[328px_1fr] max-sm:overflow-y-auto ${isRunning ? "opacity-50" : ""}`}
        inert={isRunning}
      >
        <ChoiceList
          title={translate("Decks")}
          columns={[translate("Cards")]}
          rows={decks.map(({ id, name, depth, cardCount }) => ({ id, name, depth, counts: [cardCount] }))}
          chosen={deckIds}
          onChange={setDeckIds}
        />
        <ChoiceList
          title={translate("Tags")}
          columns={[translate("Notes"), translate("Cards")]}
          rows={tags.map(({ name, noteCount, cardCount }) => ({ id: name, name, counts: [noteCount, cardCount] }))}
          chosen={chosenTags}
          onChange={setChosenTags}
          className="sm:border-l zq-clr-border"
        />
      </div>
      <div className="flex min-h-16 shrink-0 items-center gap-2 border-t zq-clr-border px-5 py-3">
        {isRunning ? (
          <ImportProgress total={cards} onCancel={() => running.abort()} />
        ) : (
          <>
            <span id="import-schedule">{translate("Schedule")}</span>
            <Select
              aria-labelledby="import-schedule"
              value={keepsDeckOptions}
              onChange={setKeepsDeckOptions}
              options={[
                { value: false, label: translate("Like my other cards") },
                { value: true, label: translate("As set in Anki") },
              ]}
            />
            <span className="flex-1" />
            <Button onClick={onCancel}>{translate("Cancel")}</Button>
            <Button kind="primary" disabled={cards === 0} data-test="import-start" onClick={() => void start()}>
              {deckIds.size === 0
                ? translate("Choose the decks")
                : cards === 1
                  ? translate("Import 1 card")
                  : translate("Import {{count, number}} cards", { count: cards })}
            </Button>
          </>
        )}
      </div>
    </div>
  );
}

interface ChoiceRow {
  /** Without one it only names what is below it. */
  id?: string;
  name: string;
  /**
   * Levels of indentation, 0 when left out. Deck rows have it, tag rows do not.
   */
  depth?: number;
  /**
   * One number for each column, in the same order as the headings.
   */
  counts: number[];
}

interface ChoiceListProps {
  title: string;
  columns: string[];
  rows: readonly ChoiceRow[];
  chosen: ReadonlySet<string>;
  /**
   * Gets the whole new set, not the change, so the parent can store it as it is.
   */
  onChange(chosen: ReadonlySet<string>): void;
  className?: string;
}

function ChoiceList({ title, columns, rows, chosen, onChange, className = "" }: ChoiceListProps): ReactElement {
  // Refs and not state, because neither this nor the shift key changes what is shown.
  const lastClicked = useRef<number>(undefined);
  const isShiftDown = useRef(false);
  const choose = (index: number, isOn: boolean) => {
    // After a click on row 2, a shift-click on row 5 sets rows 2 to 5 to the new state of row 5.
    // Without shift, or without an earlier click, the range is the clicked row alone.
    const from = isShiftDown.current ? (lastClicked.current ?? index) : index;
    // Rows that only name what is below them stay in as undefined, so that positions here equal
    // row indexes.
    const ids = rows.map(({ id }) => id);
    onChange(withRange(chosen, ids, { from, to: index, isOn }));
    // Set after a shift-click too, so the next range begins at its end and not at the older start.
    lastClicked.current = index;
  };
  return (
    <section aria-label={title} className={`flex min-h-0 min-w-0 flex-col ${className}`}>
      <header className="flex h-7 shrink-0 items-center px-5 font-semibold text-xs zq-clr-content-tertiary">
        <span className="flex-1">{title}</span>
        {columns.map((column) => (
          <span key={column} className="w-14 text-end">
            {column}
          </span>
        ))}
      </header>
      <div
        className="min-h-0 overflow-y-auto px-5 sm:max-h-[50vh]"
        onPointerDownCapture={({ shiftKey }) => {
          // The checkbox reports only whether it is on. The shift key is therefore noted in the
          // capture phase, before the checkbox handles the same event.
          isShiftDown.current = shiftKey;
        }}
        onKeyDownCapture={({ shiftKey }) => {
          // The same for boxes that are toggled from the keyboard.
          isShiftDown.current = shiftKey;
        }}
      >
        <VirtualRows
          count={rows.length}
          rowHeight={ROW_HEIGHT}
          renderRow={(index) => {
            // VirtualRows asks for indexes below count, which is the length of rows, so the row is
            // there. A deck at depth 2 is indented by 48 pixels.
            const { id, name, depth = 0, counts } = rows[index]!;
            // A row with an empty name stands for notes without tags.
            const label = name || <NoTags />;
            return (
              <div key={index} className="flex h-7 items-center select-none" style={{ paddingInlineStart: depth * 24 }}>
                {id === undefined ? (
                  <span className="min-w-0 flex-1 truncate pl-6">{label}</span>
                ) : (
                  <Checkbox
                    className="min-w-0 flex-1 truncate"
                    label={label}
                    checked={chosen.has(id)}
                    onChange={(isOn) => choose(index, isOn)}
                  />
                )}
                {id !== undefined &&
                  counts.map((count, column) => (
                    <span key={columns[column]} className="w-14 text-end tabular-nums zq-clr-content-secondary">
                      {translate("{{count, number}}", { count })}
                    </span>
                  ))}
              </div>
            );
          }}
        />
      </div>
    </section>
  );
}

/**
 * Markup instead of a plain string: the emphasis sets it apart from a tag that has this very name.
 */
const NoTags = () => (
  <>
    (<em>{translate("no tags")}</em>)
  </>
);
