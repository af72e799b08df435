import { type MouseEvent, type ReactElement, useLayoutEffect, useRef } from "react";
import { dragImageWidth } from "#client/editor/images/image_actions.ts";
import { pictureEditors } from "#client/editor/images/needs.ts";
import { RichTextViewer } from "#client/editor/line/rich_text_viewer.tsx";
import { addressOfFile } from "#client/model/files/stored_files.ts";
import { openLines } from "#client/model/lines/needs.ts";
import { isRichTextImageItem } from "#client/model/rich_text/elements.ts";
import { substring } from "#client/model/rich_text/positions.ts";
import { isShared } from "#client/model/zib/shared_text.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { highlightCode } from "#client/ui/code/code_highlighting.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { type QuestionPart, textDirectionOf } from "../card/card_text.ts";
import { FillInTheBlank, HiddenAnswer, HiddenCloze } from "./fill_in_the_blank.tsx";

interface CardTextProps {
  /** Whose text it is: an image that is resized here keeps its size there. */
  zib: ZibObject;
  /** A whole text, or one with blanks. */
  text: RichText | readonly QuestionPart[];
  /** Of its blanks. */
  revealed?: boolean;
  maxLength?: number;
  className?: string;
}

/** One line of a card. */
export function CardText({ className = "", maxLength, revealed = false, text, zib }: CardTextProps): ReactElement {
  const { isPrivate, language } = useReactive(
    () => ({ isPrivate: !isShared(zib), language: codeLanguageOf(zib) }),
    [zib],
    "cardText",
  );
  const isCode = language !== undefined;
  const parts: readonly QuestionPart[] = isInParts(text) ? text : [{ kind: "text", text: cutText(text, maxLength) }];
  const element = useRef<HTMLDivElement>(null);
  // With each drawing: the text may be another one.
  useLayoutEffect(() => (language ? highlightCode(element.current!, language) : undefined));
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: for the grips of its images
    <div
      ref={element}
      // Words that are pressed there are not explained: they would go to a model, as a part of the card.
      contentEditable={isPrivate ? false : undefined}
      dir={isCode ? "ltr" : textDirectionOf(parts.flatMap((part) => part.text))}
      className={`queue-text ${isCode ? "queue-code" : ""} ${className}`}
      onMouseDown={(event) => resizeImage(event, zib)}
    >
      {parts.map((part, i) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the stretches of one text
        <Part key={i} part={part} revealed={revealed} />
      ))}
    </div>
  );
}

function Part({ part, revealed }: { part: QuestionPart; revealed: boolean }): ReactElement {
  if (part.kind === "hiddenCloze") return <HiddenCloze />;
  if (part.kind === "answer" && !revealed) return <HiddenAnswer hint={part.hint} />;
  const { CoveredPicture } = pictureEditors();
  if (part.kind === "picture" && CoveredPicture) return <CoveredPicture {...part} isRevealed={revealed} />;
  const className = `queue-stretch ${looks[part.kind] ?? ""}`;
  const text = <RichTextViewer richText={part.text} className={className} />;
  if (part.kind !== "blank") return text;
  return (
    <FillInTheBlank revealed={revealed} cId={part.clozeId} hint={part.hint}>
      {text}
    </FillInTheBlank>
  );
}

const looks: { [Kind in QuestionPart["kind"]]?: string } = {
  answer: "animate-appear",
  otherCloze: "queue-beautiful-non-tested-cloze",
};

/** Reactive. "" for code in no known language. */
function codeLanguageOf(zib: ZibObject): string | undefined {
  return zib.getIsCode() ? zib.getCodeLook().language : undefined;
}

function isInParts(text: CardTextProps["text"]): text is readonly QuestionPart[] {
  return typeof text[0] === "object" && "kind" in text[0];
}

export function cutText(text: RichText, maxLength: number | undefined): RichText {
  return substring(text, 0, maxLength, { suffix: " ... ", onlyTruncateAtWordBreak: true });
}

/** What is shown is only a part of the note: the image is looked for in the whole text, and nothing else changes. */
function resizeImage(event: MouseEvent, zib: ZibObject): void {
  const grip = (event.target as Element).closest<HTMLElement>(".image-grip");
  const address = grip?.parentElement?.querySelector("img")?.getAttribute("src");
  if (!grip || !address) return;
  dragImageWidth(event.nativeEvent, grip, event.currentTarget.clientWidth, (percent) => {
    const resized = (text: RichText) =>
      text.map((item) =>
        isRichTextImageItem(item) && addressOfFile(item.url) === address ? { ...item, percent } : item,
      );
    void openLines().rewrite(zib, ({ key, value }) => ({ key: resized(key), ...(value && { value: resized(value) }) }));
  });
}
