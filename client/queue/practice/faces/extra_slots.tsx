import type { ReactElement } from "react";
import { isConcealedZib } from "#client/editor/note_views/note_texts.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { plainLine } from "../card/card_text.ts";
import { LinesBelow } from "./answer_lines_view.tsx";
import { CardText } from "./card_text_view.tsx";

/** Properties of the note that its tags want to be seen with the card, on the front or on the back. */
export function ExtraSlots({ side, zib }: { side: "front" | "back"; zib: ZibObject }): ReactElement | null {
  const properties = useReactive(
    () =>
      extraProperties(zib, side).map((property) => ({
        property,
        name: property.isPortal() ? "" : property.getKeyAsStringAsyncReactive(),
        value: property.isPortal() ? [] : plainLine(property.value),
      })),
    [side, zib],
    "extraSlots",
  );
  if (properties.length === 0) return null;
  return (
    <dl className={`queue-details mt-3.5 flex flex-col gap-1 ${side === "back" ? "border-t pt-3" : ""}`}>
      {properties.map(({ name, property, value }) => (
        <div key={property._id} className="flex items-baseline gap-2">
          {name && <dt className="text-ui zq-clr-content-tertiary">{name}</dt>}
          <dd className="min-w-0 flex-1">
            {value.length > 0 ? <CardText zib={property} text={value} /> : <LinesBelow zib={property} />}
          </dd>
        </div>
      ))}
    </dl>
  );
}

/** A note has those that its tags declare. A property that is a card itself has those of its slot, from among its siblings. */
function extraProperties(zib: ZibObject, side: "front" | "back"): ZibObject[] {
  const slot = zib.getSlotThisRepresentsAsyncReactive();
  const parent = slot && zib.parentZibAsyncReactive();
  const ofTags = propertiesDeclaredBy(zib.typeParentZibAsyncReactive(), zib, side);
  return slot && parent ? [...ofTags, ...propertiesDeclaredBy([slot], parent, side)] : ofTags;
}

function propertiesDeclaredBy(slotsOrTags: ZibObject[], taggedZib: ZibObject, side: "front" | "back"): ZibObject[] {
  const wanted = slotsOrTags.flatMap((slotOrTag) =>
    slotOrTag.getExtraSlotsOnCardAsyncReactive(side).flatMap(({ _id }) => (_id === slotOrTag._id ? [] : _id)),
  );
  if (wanted.length === 0) return [];
  return taggedZib.childrenZibAsyncReactive().filter((property) => {
    const isEmpty = !property.reactOnUpdates()?.value?.length && !property.hasChildren();
    if (isEmpty || !wanted.includes(property.getSlotThisRepresentsId() ?? "")) return false;
    // Below a note that is private itself all is shown.
    return !isConcealedZib(property) || isConcealedZib(taggedZib);
  });
}
