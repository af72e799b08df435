/*
 * Draws the last part of a query condition, the value it compares with, and reports each change as
 * a whole new expression. The kind in refType decides the field: typed text, a date editor, a menu
 * of powerups or their values, a list of options, or a search for one note. The stored expression
 * stays with the caller, so a choice goes out through setExpression and comes back as a prop
 * before it shows. Only whether a search or menu is in use is kept here. Kinds whose word already
 * says everything draw nothing.
 */
import { type ReactElement, useState } from "react";
import { masteryLevelNames } from "#client/cards/card/mastery_names.ts";
import { powerupNamesByCode, powerupSlotDefinitions, powerupSlotKey } from "#client/model/powerups/registry.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import type { SearchQueryExpression, ZibConditionType } from "#client/records/search_query.ts";
import { SelectSourceType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { BulletIcon, TagIcon, TextDocumentIcon } from "#client/ui/icons/icons.ts";
import type { Icon } from "#client/ui/icons/make_icon.tsx";
import type { MenuEntry } from "#client/ui/popups/menu.tsx";
import { NoteSearch } from "./note_search.tsx";
import { useKnowledgeBaseOfQuery, useQueryEditing } from "./query_context.ts";
import { ChoiceField, valueBox } from "./sentence_parts.tsx";

const QueryNodeDateExpression = lazyComponent(
  async () => (await import("./date_condition.tsx")).QueryNodeDateExpression,
  <CenteredSpinner />,
);

/**
 * The fields are controlled: none of them keeps a copy of the expression, so a caller that ignores
 * setExpression would leave the old value on display.
 */
interface ConditionValueProps {
  expression: SearchQueryExpression;
  setExpression(next: SearchQueryExpression): void;
  /** The column whose cells are asked. */
  column?: ZibObject;
  /**
   * Heeded only by the field that names a note, whose button is then disabled. The other kinds
   * stay editable.
   */
  isFixed: boolean;
}

/** The end of a condition, in a field of its kind. */
export function ConditionValue({
  expression,
  setExpression,
  column,
  isFixed,
}: ConditionValueProps): ReactElement | null {
  // A ref, read during render. Changing it draws nothing anew; it matters when a field mounts,
  // since that is when autoFocus counts.
  const { isShown } = useQueryEditing();
  switch (expression.refType) {
    case "Text":
    case "Number":
      // The matcher is the key, so another word, say "starts with" after "contains", mounts a new
      // field and autoFocus applies again. The text survives this because it lives in the
      // expression. Before isShown is set, only a field without text asks for the focus.
      return (
        <TextField
          // A new one takes the focus: who has chosen a word goes on with the value.
          key={expression.matcherType}
          className="min-w-32 flex-1"
          autoFocus={isShown.current || !expression.text}
          aria-label={expression.refType === "Text" ? translate("Text") : translate("Number")}
          inputMode={expression.refType === "Number" ? "decimal" : undefined}
          data-test="Query Text"
          value={expression.text ?? ""}
          onChange={(text) => setExpression({ ...expression, text } as SearchQueryExpression)}
        />
      );
    case "Date":
      return <QueryNodeDateExpression expression={expression} setExpression={setExpression} />;
    case "HasPowerup":
      return (
        <PowerupField
          code={expression.powerupCode}
          choose={(powerupCode) => setExpression({ ...expression, powerupCode })}
        />
      );
    case "HasPowerupSlotValue":
      return <PowerupValueField expression={expression} setExpression={setExpression} />;
    // Both kinds keep a list in zibIds. Undefined entries are dropped before the list goes down,
    // so the first toggle also writes it back without them.
    case "MultiSelect":
    case "SingleSelect":
      return (
        <OptionsField
          ids={(expression.zibIds ?? []).filter((id) => id !== undefined)}
          setIds={(zibIds) => setExpression({ ...expression, zibIds } as SearchQueryExpression)}
          column={column}
        />
      );
    // This kind holds one id, while OptionsField works with lists. A toggle appends, so the last
    // id is the newest: with A stored, choosing B gives [A, B] and stores B. Choosing A again
    // gives an empty list and stores undefined.
    case "LegacySingleSelect":
      return (
        <OptionsField
          ids={expression.zibId ? [expression.zibId] : []}
          setIds={(zibIds) => setExpression({ ...expression, zibId: zibIds.at(-1) })}
          column={column}
        />
      );
    // takesValue in condition_words.ts answers false for the same three kinds. The two lists have
    // to agree, or a condition would lack its field or show a needless one.
    case "Checkbox":
    case "Object":
    case "ZibType":
      return null;
    // Every kind not named above is taken to hold a single zibId. A new kind with another shape
    // needs its own case, or it ends up here as a note search.
    default:
      return (
        <NoteField
          type={expression.refType}
          zibId={expression.zibId}
          choose={(zibId) => setExpression({ ...expression, zibId })}
          isFixed={isFixed}
        />
      );
  }
}

interface NoteFieldProps {
  type: ZibConditionType;
  zibId?: string;
  choose(zibId: string): void;
  isFixed: boolean;
}

/** The note that a condition names. A click searches for another one. */
function NoteField({ type, zibId, choose, isFixed }: NoteFieldProps): ReactElement {
  const owner = useKnowledgeBaseOfQuery();
  const { isShown } = useQueryEditing();
  // The initial value counts on mount only. A condition added while the builder is already shown
  // starts in the search with the focus; one that was there from the start does not take it.
  const [isSearching, setSearching] = useState(isShown.current && !zibId);
  // Without an id there is nothing to look up. The id and the owner are dependencies, so another
  // choice leads to another lookup.
  const zib = useReactive(
    () => (zibId ? getZibCollection(owner).findOneAsyncReactive(zibId) : undefined),
    [owner, zibId],
    "noteOfCondition",
  );
  // Undefined until the note is found, and the button then shows an empty name instead of failing.
  const name = useReactive(() => zib?.getKeyAsString(), [zib], "noteOfCondition");
  // A condition without a note shows the search even when isSearching is false, for there is no
  // name to put on a button. Leaving the field then changes only the focus flag, while with a note
  // it brings the old name back.
  if (isSearching || !zibId) {
    const wantsTag = type === "Tag" || type === "TagWithoutInheritance";
    return (
      <NoteSearch
        autoFocus={isSearching}
        label={wantsTag ? translate("Find a tag") : translate("Find a note")}
        wantsTag={wantsTag}
        options={{ knowledgeBaseId: owner }}
        onChoose={(hit) => {
          // Ends the search before reporting the choice. The button appears once the caller has
          // passed the new zibId back down.
          setSearching(false);
          choose(hit.zibId);
        }}
        onLeave={() => setSearching(false)}
        className="min-w-32 flex-1"
        data-test="Query Note"
      />
    );
  }
  const isTag = type === "Tag" || type === "TagWithoutInheritance";
  const Artwork: Icon = isTag ? TagIcon : zib?.isTaggedAsDocument() ? TextDocumentIcon : BulletIcon;
  return (
    <button
      type="button"
      disabled={isFixed}
      onClick={() => setSearching(true)}
      className={`${valueBox} ${isFixed ? "zq-clr-content-secondary" : "hover:zq-clr-background-secondary"}`}
      data-test="Query Note"
    >
      <Artwork size={14} className="shrink-0 zq-clr-content-tertiary" />
      <span className="truncate">{name ?? ""}</span>
    </button>
  );
}

/** Kinds of lines that people know by name. Those that only the program gives are left out. */
const offeredPowerups: readonly string[] = [
  BuiltInPowerupCode.Todo,
  BuiltInPowerupCode.Header,
  BuiltInPowerupCode.Document,
  BuiltInPowerupCode.Highlight,
  BuiltInPowerupCode.EditLater,
  BuiltInPowerupCode.List,
  BuiltInPowerupCode.Code,
  BuiltInPowerupCode.Callout,
  BuiltInPowerupCode.Image,
  BuiltInPowerupCode.Video,
  BuiltInPowerupCode.UploadedFile,
  BuiltInPowerupCode.Link,
  BuiltInPowerupCode.DailyDocument,
  BuiltInPowerupCode.Deck,
  BuiltInPowerupCode.Exam,
];

/**
 * A code without a registered name is shown as the code itself, so the label is not blank.
 */
const nameOfPowerup = (code: string) => translate(powerupNamesByCode.get(code) ?? code);

function PowerupField({ code, choose }: { code?: string; choose(code: string): void }): ReactElement {
  return (
    <ChoiceField
      text={code ? nameOfPowerup(code) : ""}
      options={offeredPowerups.map((each) => ({
        label: nameOfPowerup(each),
        isSelected: each === code,
        action: () => choose(each),
      }))}
    />
  );
}

/**
 * Offers each pair of powerup and slot as a submenu of its values. One click sets powerupCode,
 * slotCode and value together, so a value cannot be left over from another slot.
 */
function PowerupValueField({
  expression,
  setExpression,
}: {
  expression: Extract<SearchQueryExpression, { refType: "HasPowerupSlotValue" }>;
  setExpression(next: SearchQueryExpression): void;
}): ReactElement {
  const { powerupCode = "", slotCode = "", value } = expression;
  // Some stored values are a digit, whose name says more.
  const nameOfValue = ([name, stored]: [string, string]) => (stored.length > 2 ? stored : name);
  // The registry is keyed by powerup and slot combined, so the powerup is found by building the
  // key for each offered one and comparing. Slots of powerups that are not offered, and slots
  // without a fixed set of values, give no entry.
  const options = [...powerupSlotDefinitions].flatMap(([key, slot]): MenuEntry[] => {
    const code = offeredPowerups.find((each) => powerupSlotKey(each, slot.code) === key);
    if (!code || !slot.enumValues) return [];
    return [
      {
        label: `${nameOfPowerup(code)}: ${translate(slot.name)}`,
        options: Object.entries(slot.enumValues).map((entry) => ({
          label: translate(nameOfValue(entry)),
          isSelected: code === powerupCode && slot.code === slotCode && entry[1] === value,
          action: () => setExpression({ ...expression, powerupCode: code, slotCode: slot.code, value: entry[1] }),
        })),
      },
    ];
  });
  // Looked up directly and not among the options, so a stored condition on a powerup that is not
  // offered still gets its text. A value that matches no entry leaves only the powerup and slot
  // names.
  const slot = powerupSlotDefinitions.get(powerupSlotKey(powerupCode, slotCode));
  const chosen = Object.entries(slot?.enumValues ?? {}).find(([, stored]) => stored === value);
  const text = slot
    ? `${nameOfPowerup(powerupCode)}: ${translate(slot.name)} ${chosen ? translate(nameOfValue(chosen)) : ""}`
    : "";
  return <ChoiceField text={text} options={options} />;
}

const masteryLevels = (): { id: string; name: string }[] =>
  Object.entries(masteryLevelNames()).map(([id, name]) => ({ id, name }));

interface OptionsFieldProps {
  ids: readonly string[];
  setIds(ids: string[]): void;
  column?: ZibObject;
}

/** Those below other options say where they stand. */
function optionsBelow(parent: ZibObject, path = ""): { id: string; name: string }[] {
  // Depth first, each option ahead of those below it. "Fruit" with a child "Apple" gives "Fruit"
  // and then "Fruit › Apple", since the path grows by one name per level.
  return parent.getPropertySelectOptions().flatMap((option) => {
    const name = path + option.getKeyAsString();
    return [{ id: option._id, name }, ...optionsBelow(option, `${name} › `)];
  });
}

/** Options of a column, any number of them. Without a column they are the levels of cards. */
function OptionsField({ ids, setIds, column }: OptionsFieldProps): ReactElement {
  const owner = useKnowledgeBaseOfQuery();
  // A column that has no source type stored counts as one with its own options.
  const source = column?.[ZibFieldKeys.SELECT_SOURCE_TYPE] ?? SelectSourceType.Enum;
  const hasOwnOptions = !column || source === SelectSourceType.Enum;
  // The ids arrive as a new array on each render, so they are joined into a string: the dependency
  // then changes with the content, not with the array. For a column that draws its options from
  // elsewhere, only the chosen notes are listed, and chosen ids that find no note are left out.
  const options = useReactive(
    () => {
      if (!column) return masteryLevels();
      const chosen = ids.flatMap((id) => getZibCollection(owner).findOneAsyncReactive(id) ?? []);
      return hasOwnOptions ? optionsBelow(column) : chosen.map((zib) => ({ id: zib._id, name: zib.getKeyAsString() }));
    },
    [column, hasOwnOptions, owner, ids.join()],
    "optionsOfCondition",
  );
  // Takes a chosen id out or puts a new one at the end: from [A, B], toggling A gives [B] and
  // toggling C gives [A, B, C]. The single select above relies on new ids coming last.
  const toggle = (id: string) => setIds(ids.includes(id) ? ids.filter((each) => each !== id) : [...ids, id]);
  // Names follow the order of the options, not the order of choosing. An id without an option adds
  // no name but stays in the stored list.
  const names = options.filter(({ id }) => ids.includes(id)).map(({ name }) => name);
  const entries = options.map(
    ({ id, name }): MenuEntry => ({
      label: name || translate("Untitled"),
      isSelected: ids.includes(id),
      isSwitch: true,
      preventTriggerCloseOnClick: true,
      action: () => toggle(id),
    }),
  );
  const field = <ChoiceField text={names.join(", ")} options={entries} />;
  if (hasOwnOptions) return field;
  // Here the menu can only take notes away, as it lists just the chosen ones; the search beside it
  // adds them. A note that is chosen already is ignored, which keeps the ids free of duplicates.
  return (
    <>
      {ids.length > 0 && field}
      <NoteSearch
        label={translate("Find a note")}
        options={{ knowledgeBaseId: owner }}
        onChoose={({ zibId }) => !ids.includes(zibId) && setIds([...ids, zibId])}
        className="min-w-32 flex-1"
      />
    </>
  );
}
