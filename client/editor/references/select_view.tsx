import type { ReactElement } from "react";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { getZibIdsFromRichText } from "#client/records/rich_text_ids.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { openReferencedNote, placeToOpen } from "./open_note.ts";

interface SelectViewProps {
  /** Its value refers to the options that are chosen. */
  zib: ZibObject;
  /** Options that are not named here come last. */
  optionsOrder?: readonly string[];
  placeholder?: string;
  preventPillTruncate?: boolean;
  className?: string;
}

/** The chosen options of a property, each of which leads to its note. */
export function SelectView({
  zib,
  optionsOrder,
  placeholder,
  preventPillTruncate,
  className,
}: SelectViewProps): ReactElement {
  const options = useReactive(
    () => chosenOptions(zib, optionsOrder).map((option) => ({ id: option._id, name: option.getKeyAsString() })),
    [zib._id, optionsOrder],
    "reference",
  );
  return (
    <div className={className}>
      {options.length === 0 && `${placeholder ?? ""}\u200B`}
      {options.map(({ id, name }) => (
        <button
          key={id}
          type="button"
          onClick={(event) => void openReferencedNote(id, placeToOpen(event.nativeEvent))}
          className={`mr-1 cursor-pointer rounded-xs zq-clr-background-tertiary px-2 align-middle text-sm ${preventPillTruncate ? "" : "max-w-[200px] truncate"}`}
        >
          {name}
        </button>
      ))}
    </div>
  );
}

/** Reactive. Those that are there no longer are left out. */
export function chosenOptions(zib: ZibObject, optionsOrder: readonly string[] = []): ZibObject[] {
  const ids = new Set(getZibIdsFromRichText(zib.refind()?.value));
  const ordered = new Set([...optionsOrder.filter((id) => ids.has(id)), ...ids]);
  return [...ordered].flatMap((id) => getZibCollection(zib.owner).findOneAsyncReactive(id) ?? []);
}
