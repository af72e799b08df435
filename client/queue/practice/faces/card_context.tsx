import type { ReactElement } from "react";
import { titleOrUntitledAsyncReactive } from "#client/model/zib/title_with_references.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { ZibType } from "#client/records/stored_codes.ts";
import { translate } from "#client/runtime/translate.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { ChevronRightIcon } from "#client/ui/icons/icons.ts";
import { plainLine, type QuestionPart } from "../card/card_text.ts";
import { indentationStepFor } from "./card_layout.ts";
import { CardText, cutText } from "./card_text_view.tsx";

const SHOWN_PLACES = 4;
const LONGEST_LINE_ABOVE = 240;

/** Folders, document and headings. Of a long way only its beginning and its end. */
export function Places({ places }: { places: readonly ZibObject[] }): ReactElement {
  const names = useReactive(() => places.map(titleOrUntitledAsyncReactive), [places], "placesOfCard");
  const shown = names.length <= SHOWN_PLACES ? names : [names[0]!, "…", ...names.slice(2 - SHOWN_PLACES)];
  return (
    <nav aria-label={translate("Where it is")} className="flex min-w-0 flex-wrap items-center gap-x-[5px]">
      {shown.map((name, i) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the steps of one way
        <span key={i} className="flex min-w-0 items-center gap-[5px]">
          <span className="truncate">{name}</span>
          {i < shown.length - 1 && <ChevronRightIcon size={12} className="shrink-0" />}
        </span>
      ))}
    </nav>
  );
}

interface LinesAboveProps {
  lines: readonly ZibObject[];
  /** The one among them that the card asks for. */
  hidden?: ZibObject;
  hint?: string;
  revealed: boolean;
  dir: "ltr" | "rtl";
}

/** The lines that the question stands below, as in the document. */
export function LinesAbove({ dir, hidden, hint, lines, revealed }: LinesAboveProps): ReactElement | null {
  const texts = useReactive(
    () => lines.map((line) => (line === hidden ? partsOfAsked(line, revealed, hint) : textAbove(line))),
    [hidden, hint, lines, revealed],
    "linesAbove",
  );
  if (lines.length === 0) return null;
  const step = indentationStepFor(lines.length + 1);
  return (
    <div dir={dir} className="queue-lines-above mt-3">
      {lines.map((line, i) => (
        <div key={line._id} className="flex" style={{ marginInlineStart: `calc(${i} * ${step})` }}>
          {lines.length > 1 && <StaticBullet />}
          <CardText
            zib={line}
            text={texts[i]!}
            revealed={revealed}
            maxLength={LONGEST_LINE_ABOVE}
            className={line === hidden ? "queue-answer min-w-0" : "min-w-0"}
          />
        </div>
      ))}
    </div>
  );
}

/** A concept is only named: what it means is the answer of its own card. */
function textAbove(line: ZibObject, withKey = true): RichText {
  const { key, value } = line.reactOnUpdates() ?? line;
  return plainLine(withKey ? key : [], line.getType() === ZibType.CONCEPT ? undefined : value);
}

/** Its name is the answer. How that is read, or what else the line says, is seen together with it. */
function partsOfAsked(line: ZibObject, revealed: boolean, hint?: string): QuestionPart[] {
  const name = plainLine((line.reactOnUpdates() ?? line).key);
  const rest = revealed ? cutText(textAbove(line, false), LONGEST_LINE_ABOVE) : [];
  const blank = { kind: "blank", text: name, clozeId: line._id, hint } as const;
  return rest.length > 0 ? [blank, { kind: "text", text: rest }] : [blank];
}

export function StaticBullet(): ReactElement {
  return <span className="queue-bullet" aria-hidden />;
}
