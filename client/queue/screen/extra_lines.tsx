import type { ReactElement } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { withoutClozes } from "../card/card_text.ts";
import { AnswerLine } from "./answer_lines.tsx";
import { RichTextViewer } from "./rich_text_viewer.tsx";

/** Properties of the note that its tags want to be seen with the card, on the front or on the back. */
export function ExtraSlots({ side, zib }: { side: "front" | "back"; zib: ZibObject }): ReactElement | null {
  const properties = useReactive(() => extraProperties(zib, side), [side, zib], "extraSlots");
  if (properties.length === 0) return null;
  return (
    <dl className="queue-details mt-3 flex flex-col gap-1">
      {properties.map((property) => (
        <div key={property._id} className="flex items-baseline gap-2">
          <dt className="zq-clr-content-tertiary text-ui">{property.getKeyAsString()}</dt>
          <dd className="min-w-0 flex-1">
            <RichTextViewer richText={withoutClozes(property.value ?? [])} />
            <Below zib={property} />
          </dd>
        </div>
      ))}
    </dl>
  );
}

/** Lines below the note that belong to the card, but are not asked for. */
export function ExtraDetails({ zib }: { zib: ZibObject }): ReactElement | null {
  const details = useReactive(
    () => zib.childrenZibAsyncReactive().filter((line) => line.getIsExtraCardDetail()),
    [zib],
    "extraDetails",
  );
  return details.length > 0 ? <Lines lines={details} /> : null;
}

function Below({ zib }: { zib: ZibObject }): ReactElement | null {
  const lines = useReactive(() => (zib.value?.length ? [] : zib.childrenZibAsyncReactive()), [zib], "extraSlotLines");
  return lines.length > 0 ? <Lines lines={lines} /> : null;
}

function Lines({ lines }: { lines: readonly ZibObject[] }): ReactElement {
  return (
    <ul className="queue-details mt-3">
      {lines.map((line) => (
        <AnswerLine key={line._id} line={line} isShown />
      ))}
    </ul>
  );
}

/** A property that is a card itself is declared by its slot, and stands among the others of its note. */
function extraProperties(zib: ZibObject, side: "front" | "back"): ZibObject[] {
  const slot = zib.getSlotThisRepresentsAsyncReactive();
  const owner = slot ? zib.parentZibAsyncReactive() : zib;
  const declaring = slot ? [slot] : zib.typeParentZibAsyncReactive();
  const wanted = new Set(
    declaring.flatMap((each) => each.getExtraSlotsOnCardAsyncReactive(side)).map(({ _id }) => _id),
  );
  if (!owner || wanted.size === 0) return [];
  return owner.childrenZibAsyncReactive().filter((property) => {
    const slotId = property.getSlotThisRepresentsId();
    const isEmpty = !property.value?.length && !property.hasChildren();
    return slotId !== undefined && slotId !== slot?._id && wanted.has(slotId) && !isEmpty;
  });
}
