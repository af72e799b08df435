/*
 * Shows the text that cards are made of, in one of two forms. Where parts can be chosen and there
 * are several, it is a tree of checkboxes: a press works out a new set of smallest parts and hands
 * it to onChoose, as the choice itself belongs to the caller. Otherwise the sections stand below
 * each other as paragraphs, and the sentence of the card under the pointer is marked and scrolled
 * to. Only which parts are open is kept here.
 */
import { type ReactElement, useEffect, useRef, useState } from "react";
import { RichTextViewer } from "#client/editor/line/rich_text_viewer.tsx";
import { translate } from "#client/runtime/translate.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { Checkbox } from "#client/ui/controls/checkbox.tsx";
import { Tooltip } from "#client/ui/controls/tooltip.tsx";
import { CheckIcon, ChevronDownIcon, ChevronRightIcon } from "#client/ui/icons/icons.ts";
import { type CardSection, smallestParts } from "./card_run.ts";
import { imageNumberOf, sourceSentencesOf } from "./generated_cards.ts";

interface SourceTextProps {
  title: string;
  sections: readonly CardSection[];
  /** The smallest parts that are to have cards. */
  chosen: ReadonlySet<CardSection>;
  /** Those that have some. */
  written: ReadonlySet<CardSection>;
  /** Missing while cards are looked at. */
  onChoose?(chosen: ReadonlySet<CardSection>): void;
  /** The sentence of the card under the pointer. */
  pointedAt?: string;
}

/** What cards are made of. Of a long text people choose parts. */
export function SourceText({ title, sections, pointedAt, ...choice }: SourceTextProps): ReactElement {
  const text = useRef<HTMLDivElement>(null);
  // Effects run after rendering, so the mark for the new sentence is in the page by then. If no
  // paragraph has marked it, nothing scrolls. With "nearest" the text stays still when the mark is
  // in view already.
  useEffect(() => {
    if (pointedAt) text.current?.querySelector("mark")?.scrollIntoView({ block: "nearest" });
  }, [pointedAt]);
  const { onChoose } = choice;
  // Counts the smallest parts and not the sections, as a single section may be divided further.
  const hasParts = smallestParts(sections).length > 1;
  // Where there is no room beside the settings, only what has to be chosen stands above them.
  const narrow =
    onChoose && hasParts ? "max-[900px]:max-h-[40%] max-[900px]:w-full max-[900px]:border-b" : "max-[900px]:hidden";
  return (
    <aside className={`flex w-[400px] shrink-0 flex-col border-r zq-clr-background-secondary ${narrow}`}>
      <h2 className="truncate px-6 pt-4 pb-2 font-semibold text-md">{title}</h2>
      <div ref={text} className="min-h-0 flex-1 select-text overflow-y-auto px-6 pb-6">
        {onChoose && hasParts ? (
          <>
            <PartBox part={{ title: translate("Everything"), text: "", children: sections }} {...choice} />
            <Parts parts={sections} {...choice} />
          </>
        ) : (
          sections.map((section) => (
            <section key={section.title} className="mb-4">
              {hasParts && <h3 className="mb-1 font-medium text-ui">{section.title}</h3>}
              <Paragraphs section={section} pointedAt={pointedAt} />
            </section>
          ))
        )}
      </div>
      <div className="h-16 shrink-0 border-t max-[900px]:hidden" />
    </aside>
  );
}

type ChoiceProps = Pick<SourceTextProps, "chosen" | "written" | "onChoose">;

function Parts({ parts, ...choice }: ChoiceProps & { parts: readonly CardSection[] }): ReactElement {
  // Each list has its own set. Closing a part removes the lists below it along with their state,
  // so they are closed when it is opened again.
  const [open, setOpen] = useState<ReadonlySet<CardSection>>(new Set());
  return (
    <ul>
      {parts.map((part, i) => {
        const isOpen = open.has(part);
        // Builds a new set, because React would not render again for the same one with changed
        // contents.
        const toggle = () => setOpen(new Set(isOpen ? [...open].filter((each) => each !== part) : [...open, part]));
        return (
          // biome-ignore lint/suspicious/noArrayIndexKey: the parts stay as they are, and two may have one title
          <li key={i}>
            <div className="flex items-center gap-1">
              <PartBox part={part} {...choice} />
              <IconButton
                size="small"
                icon={isOpen ? ChevronDownIcon : ChevronRightIcon}
                label={isOpen ? translate("Close") : translate("Open")}
                aria-expanded={isOpen}
                onClick={toggle}
              />
            </div>
            {isOpen && (
              <div className="ps-6">
                {part.children ? <Parts parts={part.children} {...choice} /> : <Paragraphs section={part} />}
              </div>
            )}
          </li>
        );
      })}
    </ul>
  );
}

/**
 * A box has no state of its own: what it shows follows from the smallest parts below it. So
 * "Everything", which is put together anew on each render, works like any other part.
 */
function PartBox({ part, chosen, written, onChoose }: ChoiceProps & { part: CardSection }): ReactElement {
  const smallest = smallestParts([part]);
  // Sections are compared as objects, not by title. The sets have to hold the very objects that
  // stand in the tree.
  const count = smallest.filter((each) => chosen.has(each)).length;
  // With two of three parts chosen, count is 2 and the box is shown as partial. A press then adds
  // the third, and the next press takes out all three.
  const isWhole = count === smallest.length;
  const choose = () => {
    // What is chosen outside this part stays chosen, whichever way the press goes.
    const others = [...chosen].filter((each) => !smallest.includes(each));
    onChoose?.(new Set(isWhole ? others : [...others, ...smallest]));
  };
  return (
    <div className="flex min-w-0 flex-1 items-center gap-2 py-1">
      <Checkbox
        className="min-w-0 font-medium"
        label={part.title}
        checked={count > 0}
        isPartial={count > 0 && !isWhole}
        onChange={choose}
      />
      {smallest.some((each) => written.has(each)) && (
        <Tooltip label={translate("You've already generated cards for this section.")}>
          <span className={`text-(--success) ${smallest.every((each) => written.has(each)) ? "" : "opacity-50"}`}>
            <CheckIcon size={16} />
          </span>
        </Tooltip>
      )}
    </div>
  );
}

function Paragraphs({ section, pointedAt }: { section: CardSection; pointedAt?: string }): ReactElement[] {
  // Several line breaks in a row divide only once, so no empty paragraphs arise between two
  // others.
  return section.text.split(/\n+/).map((paragraph, i) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: the text stays as it is
    <Paragraph key={i} text={paragraph} images={section.images} pointedAt={pointedAt} />
  ));
}

interface ParagraphProps extends Pick<CardSection, "images" | "text"> {
  /**
   * Missing in the tree of parts, where no sentence is marked.
   */
  pointedAt?: string;
}

function Paragraph({ text, images, pointedAt }: ParagraphProps): ReactElement {
  // Placeholders count from 1 and the list from 0. A paragraph that names no image of the list
  // finds nothing here and is shown as text.
  const image = images?.[imageNumberOf(text) - 1];
  if (image) return <RichTextViewer className="mb-3" richText={[image]} />;
  // The paragraph is cut into sentences only if it contains the one looked for. A mark also needs
  // a piece that equals it exactly.
  return (
    <p className="mb-3 text-ui leading-relaxed zq-clr-content-secondary">
      {pointedAt && text.includes(pointedAt)
        ? sourceSentencesOf(text).map((sentence) =>
            sentence === pointedAt ? (
              <mark key={sentence} className="bg-transparent zq-clr-content-accent">
                {sentence}{" "}
              </mark>
            ) : (
              `${sentence} `
            ),
          )
        : text}
    </p>
  );
}
