/*
 * Lists when a note was made and last edited and how many lines lie below it. The facts are
 * computed together in one reactive function, so they follow the note while they are on screen.
 */
import type { ReactElement } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { dateAndTime } from "../language/dates.ts";

/** What is known of a note besides its text. */
export function ZibInformation({ zib }: { zib: ZibObject }): ReactElement {
  // A time that is not known gives an empty text from dateAndTime, and its row stays. The names
  // serve as keys of the rows, so no two may be alike.
  const facts = useReactive(
    () => [
      [translate("Created"), dateAndTime(zib.lastDocCreatedTime())],
      [translate("Last edited"), dateAndTime(zib.lastDocUpdatedTime())],
      [translate("Lines below it"), String(zib.numDescendants())],
    ],
    [zib],
    "ZibInformation",
  );
  return (
    <dl className="grid grid-cols-[auto_1fr] gap-x-6 gap-y-2 text-ui">
      {facts.map(([name, value]) => (
        <div key={name} className="contents">
          <dt className="zq-clr-content-tertiary">{name}</dt>
          <dd className="select-text">{value}</dd>
        </div>
      ))}
    </dl>
  );
}
