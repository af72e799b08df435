import {
  type ClipboardEvent,
  type KeyboardEvent,
  type PointerEvent,
  type ReactElement,
  useEffect,
  useRef,
  useState,
} from "react";
import { readPaste } from "#client/editor/line/input/clipboard.ts";
import { wordsOfCopiedLines } from "#client/editor/outline/pasting/paste_into_cell.ts";
import { dragRow } from "#client/editor/outline/pointer/drag_row.ts";
import { namesOf } from "#client/model/merging/aliases.ts";
import { selectTagIdOf } from "#client/model/properties/property_writing.ts";
import { createRichTextWithSingleReference } from "#client/model/rich_text/elements.ts";
import { getZibIdsFromRichText } from "#client/model/rich_text/rich_text_store.ts";
import { createOption, moveOption, optionsBelow } from "#client/model/tables/table_options.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { columnKindOf } from "#client/records/column_kinds.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { normalizeSearchQuery } from "#client/search/search_words.ts";
import { CheckMark } from "#client/ui/controls/checkbox.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { PlusIcon, SidebarMoreIcon } from "#client/ui/icons/icons.ts";
import { useEscapeHandler } from "#client/ui/popups/escape_handlers.ts";
import { type MenuEntry, MenuPopup } from "#client/ui/popups/menu.tsx";
import { Popup } from "#client/ui/popups/popup.tsx";
import { moveActiveIndex } from "#client/ui/popups/suggestion_list.tsx";
import type { CellPlace } from "../cell_places.ts";
import { optionMenu } from "../menus/option_menu.ts";
import type { PickerProps } from "./cell_pickers.tsx";

/** Nothing is marked right behind a choice, nor where something was deleted: the next Enter means no other one. */
const NONE = -1;

/** An option, or words that can become one. */
type Choice = { option: ZibObject } | { name: string };

/** Where the user was before going into an option. */
interface Level {
  parent: ZibObject;
  query: string;
  active: number;
}

/**
 * The options of a column, or the notes with the tag of its values. Typed words leave those that fit, and the last entry makes a new
 * one of them.
 */
export function OptionPicker({ cells, places, anchor, typed, onClose }: PickerProps): ReactElement {
  const [place] = places;
  const column = cells.find(place!.columnId)!;
  const isMulti = columnKindOf(cells.typeOf(place!)).hasSeveral;
  const [query, setQuery] = useState(typed);
  const [levels, setLevels] = useState<readonly Level[]>([]);
  const chosenAt = (each: CellPlace) => getZibIdsFromRichText(cells.textOf(each));
  const chosenByAll = () => chosenAt(place!).filter((id) => places.every((each) => chosenAt(each).includes(id)));
  const [chosen, setChosen] = useState<readonly string[]>(chosenByAll);
  const [, redraw] = useState(0);
  const list = useRef<HTMLDivElement>(null);
  const field = useRef<HTMLInputElement>(null);
  const [menu, setMenu] = useState<{ anchor: Element; options: readonly MenuEntry[] }>();
  const parent = levels.at(-1)?.parent ?? column;
  const tag = cells.find(selectTagIdOf(column));
  const tagged = useReactive(() => tag?.typeChildrenZibAsyncReactive(), [tag], "notesForCells");
  const choices = choicesFor(tagged ?? (query.trim() ? allOptionsBelow(parent) : optionsBelow(parent)), query);
  // Who only looks at a cell that is filled means no other value by Enter, and only one option alone can be chosen again as it is.
  const [active, setActive] = useState(() => {
    const lengths = places.map((each) => cells.textOf(each).length);
    if (typed || lengths.every((length) => length === 0)) return 0;
    const isOneOption = !isMulti && !tag && lengths.every((length) => length === 1);
    return isOneOption ? choices.findIndex((choice) => "option" in choice && chosen.includes(choice.option._id)) : NONE;
  });

  /** By the keys. Who goes on elsewhere with the pointer comes by other choices. */
  const marked = useRef(active);
  const mark = (index: number) => {
    setActive(index);
    marked.current = index;
  };

  // Typed words find options at all levels.
  useEffect(() => {
    if (!tag) void column.allDescendantsAsync().then(() => redraw((count) => count + 1));
  }, [column, tag]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the row that is marked now must be in view
  useEffect(() => {
    list.current?.querySelector("[aria-selected=true]")?.scrollIntoView({ block: "nearest" });
  }, [active]);

  /** Each cell keeps what else it holds. */
  const write = (choose: () => Promise<(had: readonly string[]) => readonly string[]>) =>
    cells.change("chooseOption", async () => {
      const next = await choose();
      const ids = next(chosenByAll());
      await cells.write(places.map((each) => ({ ...each, text: toReferences(next(chosenAt(each))) })));
      return ids;
    });
  const choose = async (choice: Choice | undefined) => {
    if (!isMulti) onClose();
    if (!choice) return;
    setQuery("");
    mark(NONE);
    const ids = await write(async () => {
      const { _id } = "option" in choice ? choice.option : await createOption(parent, column, choice.name);
      if (!isMulti) return () => [_id];
      if (chosenByAll().includes(_id)) return (had) => had.filter((id) => id !== _id);
      return (had) => (had.includes(_id) ? had : [...had, _id]);
    });
    if (ids && isMulti) setChosen(ids);
  };

  const goIn = (option: ZibObject) => {
    void option.childrenZibAsync().then(() => redraw((count) => count + 1));
    setLevels([...levels, { parent: option, query, active }]);
    setQuery("");
    mark(0);
  };
  const goOut = () => {
    const left = levels.at(-1)!;
    setLevels(levels.slice(0, -1));
    setQuery(left.query);
    mark(left.active);
  };
  /** Into the options below one, and back; elsewhere it leads on to the next cell. Typed words stay there, as in a cell of texts. */
  const onTab = (isBack: boolean) => {
    const choice = choices[active];
    if (isBack && levels.length > 0) goOut();
    else if (!isBack && !tag && choice && "option" in choice && choice.option.hasChildren()) goIn(choice.option);
    else {
      leaveWith(choice);
      cells.goOn?.(place!, isBack ? -1 : 1);
    }
  };
  /** Typed words count wherever somebody goes on, like a day. */
  const leaveWith = (choice: Choice | undefined) => {
    const isMeant = query.trim() !== "" && choice && !("option" in choice && chosen.includes(choice.option._id));
    if (isMeant) void choose(choice);
    if (!isMeant || isMulti) onClose();
  };
  /** Who has typed while a cell was filled, or for several, may only have looked: no value goes by a click. */
  const onPressElsewhere = () => {
    const isFilled = !isMulti && !typed && cells.textOf(place!).length > 0;
    leaveWith(places.length > 1 || isFilled ? undefined : choices[marked.current]);
  };
  // In place of that of the popup, wherever in it the focus is.
  useEscapeHandler(onClose);
  // A press on the cell itself opens them anew, without what was typed.
  useEffect(() => {
    anchor.addEventListener("pointerdown", onClose);
    return () => anchor.removeEventListener("pointerdown", onClose);
  }, [anchor, onClose]);
  /** Behind typed words, the next ones are those of the cell below. Of several values, one more Enter ends the last. */
  const onEnter = (choice: Choice | undefined) => {
    const isEnd = active === NONE;
    if (isEnd) onClose();
    else void choose(choice);
    if (isEnd || (!isMulti && query.trim() && choice)) cells.goDown?.(place!);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.nativeEvent.isComposing) return;
    const isAtEnd = event.key === "ArrowUp" ? active <= 0 : event.key === "ArrowDown" && active === choices.length - 1;
    const next = isAtEnd ? active : moveActiveIndex(event.key, active, choices.length);
    if (next !== undefined) mark(next);
    else if (event.key === "Enter" && (event.ctrlKey || event.metaKey))
      onEnter(choices.find((choice) => "name" in choice) ?? choices[active]);
    else if (event.key === "Enter") onEnter(choices[active]);
    else if (event.key === "Tab") onTab(event.shiftKey);
    else if (event.key === "Backspace" && query === "" && chosen.length > 0) {
      const last = chosen.at(-1);
      setChosen(isMulti ? chosen.slice(0, -1) : []);
      mark(NONE);
      void write(async () => (had) => (isMulti ? had.filter((id) => id !== last) : []));
    } else return;
    event.preventDefault();
  };
  /** Copied lines come without the signs of a list. */
  const onPaste = (event: ClipboardEvent) => {
    const words = wordsOfCopiedLines(readPaste(event.clipboardData), column.owner);
    if (words === undefined) return;
    event.preventDefault();
    document.execCommand("insertText", false, words.replaceAll("\n", " "));
  };
  const drag = (event: PointerEvent, option: ZibObject) =>
    dragRow(event.nativeEvent, list.current!.parentElement!.parentElement!, (targetId) => {
      const target = cells.find(targetId);
      if (!target || target === option) return;
      void cells.change("moveOption", () => moveOption(option, target)).then(() => redraw((count) => count + 1));
    });
  const showMenuOf = (option: ZibObject, button: Element) => {
    // It was only looked for.
    marked.current = NONE;
    const changed = () => {
      // Another one may have taken its place.
      setChosen(chosenByAll());
      redraw((count) => count + 1);
      field.current?.focus();
    };
    // What is typed next is made there.
    const addBelow = () => goIn(option);
    setMenu({ anchor: button, options: optionMenu(cells, option, button, { changed, addBelow, leave: onClose }) });
  };

  return (
    <Popup anchor={anchor} onClose={onPressElsewhere} aria-label={translate("Options")} className="max-h-[350px]">
      <div className="w-60">
        <div className="p-1.5">
          <TextField
            ref={field}
            autoFocus
            aria-label={translate("Options")}
            placeholder={tag ? translate("Find or create a note") : translate("Find or create an option")}
            value={query}
            onChange={(text) => {
              setQuery(text);
              mark(text ? 0 : NONE);
            }}
            onKeyDown={onKeyDown}
            onPaste={onPaste}
          />
        </div>
        {levels.length > 0 && (
          <div className="truncate px-3 pb-1 text-sm zq-clr-content-tertiary">
            {levels.map((level) => level.parent.getKeyAsString()).join(" › ")}
          </div>
        )}
        <div ref={list} role="listbox" aria-multiselectable={isMulti} className="p-1.5 pt-0">
          {choices.map((choice, index) => (
            <ChoiceRow
              key={"option" in choice ? choice.option._id : "new"}
              choice={choice}
              above={"option" in choice && !tag ? nameAbove(choice.option, parent) : undefined}
              isActive={index === active}
              isChosen={"option" in choice && chosen.includes(choice.option._id)}
              onActivate={() => setActive(index)}
              onChoose={() => void choose(choice)}
              onDrag={query === "" && !tag && !cells.readOnly ? drag : undefined}
              onMenu={tag ? undefined : showMenuOf}
            />
          ))}
        </div>
      </div>
      {menu && <MenuPopup {...menu} gap={2} onClose={() => setMenu(undefined)} />}
    </Popup>
  );
}

interface ChoiceRowProps {
  choice: Choice;
  /** Below which option it stands, when that is not shown. */
  above?: string;
  isActive: boolean;
  isChosen: boolean;
  onActivate(): void;
  onChoose(): void;
  /** Only while all are shown: among some, nobody could say where it goes. */
  onDrag?(event: PointerEvent, option: ZibObject): void;
  /** Notes from elsewhere are not changed here. */
  onMenu?(option: ZibObject, button: Element): void;
}

function ChoiceRow(props: ChoiceRowProps): ReactElement {
  const { above, choice, isActive, isChosen, onActivate, onChoose, onDrag, onMenu } = props;
  const option = "option" in choice ? choice.option : undefined;
  return (
    // biome-ignore lint/a11y/useFocusableInteractive: the text keeps the focus
    // biome-ignore lint/a11y/useKeyWithClickEvents: the text has the keys
    <div
      role="option"
      aria-selected={isActive}
      data-option={option?._id}
      className="outline-table-choice"
      onPointerMove={() => !isActive && onActivate()}
      // The text would lose its caret.
      onMouseDown={(event) => event.preventDefault()}
      onPointerDown={(event) => option && isOnHandle(event) && onDrag?.(event, option)}
      onClick={(event) => !isOnHandle(event) && onChoose()}
    >
      {option && onDrag && <span className="outline-table-choice-handle" />}
      {option ? (
        <span className="outline-table-option" data-highlight={option.getHighlightColor() ?? "Gray"}>
          {option.getKeyAsString()}
        </span>
      ) : (
        <>
          <PlusIcon size={14} />
          <span className="truncate">
            {translate("Create")} <span className="outline-table-option">{"name" in choice && choice.name}</span>
          </span>
        </>
      )}
      {above && <span className="truncate text-sm zq-clr-content-tertiary">{above}</span>}
      {isChosen && <CheckMark className="ml-auto zq-clr-content-accent" />}
      {option && isActive && onMenu && (
        <button
          type="button"
          aria-label={translate("Change this option")}
          className={`outline-table-choice-menu ${isChosen ? "" : "ml-auto"}`}
          onClick={(event) => {
            event.stopPropagation();
            onMenu(option, event.currentTarget);
          }}
        >
          <SidebarMoreIcon size={16} />
        </button>
      )}
    </div>
  );
}

const isOnHandle = ({ target }: { target: EventTarget }) =>
  (target as Element).closest(".outline-table-choice-handle") !== null;

const allOptionsBelow = (parent: ZibObject): ZibObject[] =>
  optionsBelow(parent).flatMap((option) => [option, ...allOptionsBelow(option)]);

function nameAbove(option: ZibObject, shownBelow: ZibObject): string | undefined {
  const above = option.parentZib();
  return above && above._id !== shownBelow._id ? above.getKeyAsString() : undefined;
}

function choicesFor(options: readonly ZibObject[], query: string): Choice[] {
  const name = query.trim();
  const wanted = name.toLocaleLowerCase();
  const names = new Map(options.map((option) => [option, namesOf(option).map((each) => each.toLocaleLowerCase())]));
  const words = normalizeSearchQuery(name);
  // One that has the typed name comes first, and before all the one whose first name it is. Who types "art" means no "Start".
  const rankOf = (own: readonly string[]) => {
    if (own.includes(wanted)) return Math.min(own.indexOf(wanted), 1);
    return own.some((each) => normalizeSearchQuery(each).includes(words)) ? 2 : 4;
  };
  const matching = options.filter((option) => names.get(option)!.some((each) => each.includes(wanted)));
  const found: { choice: Choice; rank: number }[] = matching.map((option) => ({
    choice: { option },
    rank: name ? rankOf(names.get(option)!) : 0,
  }));
  const isNew = name !== "" && !found.some(({ rank }) => rank < 2);
  if (isNew) found.push({ choice: { name }, rank: 3 });
  return found.sort((one, other) => one.rank - other.rank).map(({ choice }) => choice);
}

const toReferences = (ids: readonly string[]): RichText =>
  ids.flatMap((_id) => createRichTextWithSingleReference({ _id }));
