/*
 * Shows the cards of a run while they are being written, grouped by section and concept, each as a
 * checkbox that decides whether it is kept. It holds no state: what is left out, what is wrong
 * with a card and which picture it has come in from the parent, looked up by card id. Ids are
 * built from positions, section first, then group, then card, so parent and view must derive them
 * through the same helper. Presses, pointing and removed pictures go back up with that id. Each
 * card is first turned into a question and its answers, which are then rendered as rich text.
 */
import type { MouseEvent, ReactElement } from "react";
import type { CardProblem } from "#client/ai_calls/grading/check_cards.ts";
import { richTextOfReply } from "#client/ai_calls/replies/reply_rich_text.ts";
import { RichTextViewer } from "#client/editor/line/rich_text_viewer.tsx";
import type { ImageElement } from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { CheckMark } from "#client/ui/controls/checkbox.tsx";
import { SkeletonBar } from "#client/ui/controls/skeleton.tsx";
import type { CardPicture } from "./card_pictures.ts";
import type { SectionResult } from "./card_run.ts";
import type { GeneratedCard } from "./generated_cards.ts";

interface WrittenCardsProps {
  results: readonly SectionResult[];
  /** Cards that are not to be saved. */
  leftOut: ReadonlySet<string>;
  /**
   * By card id. An undefined value shows the same as a missing entry: no label and no reason.
   */
  problems: ReadonlyMap<string, CardProblem | undefined>;
  pictures: ReadonlyMap<string, CardPicture>;
  onRemovePicture(id: string): void;
  /**
   * Also called for Space and Enter, which the card turns into a click.
   */
  onPress(id: string, event: MouseEvent): void;
  /**
   * Gets undefined when the pointer or the focus leaves a card.
   */
  onPoint(id: string | undefined): void;
}

/** What has been written so far, by concept. Cards arrive at the end, so nothing moves that one reads. */
export function WrittenCards(props: WrittenCardsProps): ReactElement {
  const { results, leftOut, problems, pictures, onPress, onPoint, onRemovePicture } = props;
  return (
    <>
      {results.map(({ id: sectionPlace, section, status, groups, problem }) => (
        <section key={sectionPlace} aria-label={section.title}>
          {results.length > 1 && <h3 className="mt-6 mb-1 font-semibold text-base">{section.title}</h3>}
          {placed(groups, sectionPlace).map(([place, { concept, flashcards }]) => (
            <Group key={place} name={concept}>
              {placed(flashcards, place).map(([id, card]) => {
                // The id is the path to the card. In a section with id "2", the third card of the
                // first group is "2.0.2", and that is the key looked up in `leftOut`, `problems`
                // and `pictures`.
                return (
                  <Card
                    key={id}
                    card={card}
                    images={section.images}
                    concept={concept}
                    isKept={!leftOut.has(id)}
                    problem={problems.get(id)}
                    picture={pictures.get(id)}
                    onRemovePicture={() => onRemovePicture(id)}
                    onPress={(event) => onPress(id, event)}
                    onPoint={(isThere) => onPoint(isThere ? id : undefined)}
                  />
                );
              })}
            </Group>
          ))}
          {status === "writing" && (
            <Group name={<SkeletonBar width={96} />}>
              <div className="flex flex-col gap-2 py-3 pl-11">
                <SkeletonBar width="40%" />
                <SkeletonBar width="60%" />
              </div>
            </Group>
          )}
          {problem && (
            <p role="alert" className="py-4 text-ui text-(--danger)">
              {problem}
            </p>
          )}
        </section>
      ))}
    </>
  );
}

/**
 * One row with the concept on the left and its cards on the right. The name may be an element, so
 * that a skeleton can stand in for it while a section is being written.
 */
function Group({ name, children }: { name: ReactElement | string; children: ReactElement | ReactElement[] }) {
  return (
    <div className="flex border-b py-3 last:border-b-0 max-[640px]:flex-col">
      <div className="w-[188px] shrink-0 pt-2 pr-4 font-semibold text-ui">{name}</div>
      <div className="min-w-0 flex-1">{children}</div>
    </div>
  );
}

interface CardProps {
  card: GeneratedCard;
  /** Of the text that it was made of. */
  images?: readonly ImageElement[];
  /**
   * Comes from the group, as a card does not carry it. `facesOf` needs it to word the question of
   * a definition or a descriptor.
   */
  concept: string;
  isKept: boolean;
  problem?: CardProblem;
  picture?: CardPicture;
  /**
   * Called on a press on the picture and also when its image fails to load, so a broken picture
   * goes away by itself.
   */
  onRemovePicture(): void;
  onPress(event: MouseEvent): void;
  onPoint(isThere: boolean): void;
}

/**
 * `on` gathers the three handlers that are left over after the named props.
 */
function Card({ card, images: numberedImages, concept, isKept, problem, picture, ...on }: CardProps): ReactElement {
  const { question, answers } = facesOf(card, concept);
  return (
    // biome-ignore lint/a11y/useSemanticElements: the whole card is the box, with texts that a label cannot hold
    <div
      role="checkbox"
      aria-checked={isKept}
      tabIndex={0}
      className="group flex cursor-pointer gap-3 rounded-sm px-3 py-2 hover:zq-clr-background-secondary"
      onClick={on.onPress}
      onKeyDown={(event) => {
        // Keys pressed on the picture button bubble up to here. Without the target check, Enter on
        // that button would toggle the card as well.
        if (event.target !== event.currentTarget || (event.key !== " " && event.key !== "Enter")) return;
        // Space would otherwise scroll the page.
        event.preventDefault();
        // Goes through `onClick`, so keyboard and mouse share one path and `onPress` gets a mouse
        // event either way.
        event.currentTarget.click();
      }}
      onPointerEnter={() => on.onPoint(true)}
      onPointerLeave={() => on.onPoint(false)}
      onFocus={() => on.onPoint(true)}
      onBlur={() => on.onPoint(false)}
    >
      <span
        aria-hidden
        className="mt-0.5 grid size-4 shrink-0 place-items-center rounded-[5px] border-[1.5px] border-(--border-control) zq-clr-content-on-accent group-aria-checked:border-transparent group-aria-checked:bg-(--content-accent)"
      >
        {isKept && <CheckMark />}
      </span>
      <div
        className={`min-w-0 flex-1 text-base [&_.line-image_img]:max-h-40 [&_.line-image_img]:w-auto! ${isKept ? "" : "opacity-60"}`}
      >
        <div className="flex flex-wrap items-baseline gap-x-2 font-medium">
          <RichTextViewer
            className="min-w-0"
            richText={richTextOfReply(question, { numberedImages, newClozeId: () => "preview" })}
          />
          {problem && (
            <span
              title={problem.reason}
              className={`text-sm ${problem.isError ? "text-(--danger)" : "text-(--warning)"}`}
            >
              {problem.label}
            </span>
          )}
        </div>
        {answers.map((answer) => (
          <RichTextViewer
            key={answer}
            className="zq-clr-content-secondary"
            richText={richTextOfReply(answer, { numberedImages })}
          />
        ))}
        {problem?.reason && <p className="text-ui zq-clr-content-tertiary">{problem.reason}</p>}
      </div>
      {picture && (
        <button
          type="button"
          title={translate("Leave this picture out")}
          className="h-fit shrink-0"
          onClick={(event) => {
            // The button lies inside the checkbox, so its click would otherwise toggle the card
            // too.
            event.stopPropagation();
            on.onRemovePicture();
          }}
        >
          <img
            src={picture.url}
            alt=""
            referrerPolicy="no-referrer"
            onError={on.onRemovePicture}
            className="h-16 max-w-28 rounded-sm object-contain"
          />
        </button>
      )}
    </div>
  );
}

/** Their ids: what has come keeps its place. */
export const placed = <T,>(items: readonly T[], place: string): [id: string, item: T][] =>
  items.map((item, i) => [`${place}.${i}`, item]);

/**
 * Turns a card into what is shown of it. Fields that are missing become empty strings or empty
 * lists, so a card that is incomplete can still be rendered. Types without a case of their own are
 * read as one question with one answer.
 */
export function facesOf(card: GeneratedCard, concept: string): { question: string; answers: readonly string[] } {
  switch (card.type) {
    case "cloze":
      // The hidden words are part of the sentence itself, so there is nothing to list below it.
      return { question: card.sentenceWithOcclusion ?? "", answers: [] };
    case "concept_definition":
      // The concept is the question here, and the card adds only the definition.
      return { question: concept, answers: [card.definition ?? ""] };
    case "concept_descriptor":
      // A descriptor "capital" under the concept "France" reads "capital of France" in English.
      return {
        question: translate("{{property}} of {{concept}}", { property: card.descriptor ?? "", concept }),
        answers: [card.answer ?? ""],
      };
    case "multiple_choice":
      // Right answers come first and are ticked, then the wrong ones: answers ["4"] and
      // distractors ["3", "5"] give "✓ 4", "3", "5".
      return {
        question: card.question ?? "",
        answers: [...(card.answers ?? []).map((text) => `✓ ${text}`), ...(card.distractors ?? [])],
      };
    case "multiline":
      return { question: card.question ?? "", answers: card.answers ?? [] };
    default:
      return { question: card.question ?? "", answers: [card.answer ?? ""] };
  }
}
