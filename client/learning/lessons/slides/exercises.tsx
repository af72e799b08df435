/*
 * Draws the part of a slide where the student does something other than answer its questions, and
 * tells whether a slide is done by reading alone. `SlideExercise` picks one view from the slide's
 * content and gives it the slide's key, which the views here prefix to keep their own answers
 * apart. Three of them leave writing and comparing to `Comparison`, while the estimate and the
 * analogy keep their state themselves. `onComplete` is called when the student has taken their
 * turn. `ConfusionAnswer` stands apart from this: it shows text and keeps nothing.
 */
import { type ReactElement, type ReactNode, useState } from "react";
import { openAIChatWithExplanation } from "#client/ai_agent/open_chat.ts";
import type {
  ConfusionData,
  LessonSlide,
  SpecialistContent,
  WayOfThinkingContent,
} from "#client/records/lessons/lesson.ts";
import { getLessonSlideKey } from "#client/records/lessons/slide_keys.ts";
import { translate } from "#client/runtime/translate.ts";
import { trackClick } from "#client/settings/usage/click_counts.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { SafeSvgView } from "#client/ui/safe_svg/safe_svg_view.tsx";
import { useActivity } from "../player/lesson_in_play.tsx";
import { fieldsOfCard } from "./card_fields.ts";
import { Comparison } from "./comparison.tsx";
import { colourOf } from "./item_colours.ts";
import { LessonText } from "./lesson_text.tsx";
import { WorkedSolution } from "./worked_solution.tsx";

/**
 * `slideKey` has to differ between slides, because the kept answers are filed under it. A view may
 * ignore `turnOnly` if it has no introduction to leave out.
 */
interface ExerciseProps<Content> {
  content: Content;
  slideKey: string;
  isActive: boolean;
  /** What leads up to it was explained already. */
  turnOnly?: boolean;
  onComplete(): void;
}

/** Whether the slide has an exercise of its own, beside its questions. */
export const hasExercise = ({ wayOfThinking, thoughtExperiment, specialist }: LessonSlide): boolean =>
  !!(wayOfThinking || thoughtExperiment || specialist);

/** A slide that asks for nothing is done once it was read. */
export function isDoneByReading(slide: LessonSlide): boolean {
  const { kind, inlineCardData } = slide;
  if (kind === "repeat-back-intro") return true;
  // A worked solution of one line counts as an exercise but leaves nothing to do. An inline card
  // with no questions and such a solution is therefore done by reading, while one with two lines
  // waits for the student.
  const asksForMore = hasExercise(slide) && !isShownAtOnce(slide);
  return kind === "inline-card" && fieldsOfCard(inlineCardData).length === 0 && !asksForMore;
}

/** A solution of one line has no next step. */
const isShownAtOnce = ({ wayOfThinking, thoughtExperiment, specialist }: LessonSlide): boolean =>
  !wayOfThinking && !thoughtExperiment && specialist?.kind === "worked_solution" && specialist.lines.length < 2;

/** The student's part of a slide that is no question. */
export function SlideExercise({
  slide,
  isActive,
  turnOnly,
  onComplete,
}: Omit<ExerciseProps<never>, "content" | "slideKey"> & { slide: LessonSlide }): ReactElement | null {
  const { wayOfThinking, thoughtExperiment, specialist } = slide;
  const given = { slideKey: getLessonSlideKey(slide), isActive, turnOnly, onComplete };
  // The order matters if a slide has more than one of these: the first found is drawn and the
  // others are not. `isShownAtOnce` relies on it, since a worked solution counts there only when
  // neither of the other two is present.
  if (wayOfThinking) return <WayOfThinking content={wayOfThinking} {...given} />;
  if (thoughtExperiment) return <ThoughtExperiment content={thoughtExperiment} {...given} />;
  return specialist ? <SpecialistActivity content={specialist} {...given} /> : null;
}

/**
 * Uses `points` twice: as the numbered list shown after comparing, and as plain text in the
 * message to the tutor. The two should keep telling the same thing.
 */
function WayOfThinking({ content, slideKey, isActive, onComplete }: ExerciseProps<WayOfThinkingContent>): ReactElement {
  const { applyCase, applyQuestion, caseSvg, points } = content;
  return (
    <Card title={translate("Try it on a new case")}>
      <LessonText>{applyCase}</LessonText>
      {caseSvg && <SafeSvgView markup={caseSvg} className="my-3 max-h-60" />}
      <p className="font-semibold">
        <LessonText inline>{applyQuestion}</LessonText>
      </p>
      <Comparison
        activityKey={`way:${slideKey}`}
        isActive={isActive}
        onCompare={onComplete}
        talkAbout={(answer) => discussWayOfThinkingAnswer(content, answer)}
        lens={
          <ol className="flex flex-col gap-2">
            {points.map(({ idea, text }, i) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: points keep their places
              <li key={i} className="flex gap-2">
                <span className="zq-clr-content-tertiary">{i + 1}</span>
                <span>
                  {idea && <b>{idea}: </b>}
                  <LessonText inline>{text}</LessonText>
                </span>
              </li>
            ))}
          </ol>
        }
      />
    </Card>
  );
}

/**
 * `lens` falls back to an empty string because it goes both into `LessonText` and into the tutor's
 * message, where undefined would be written out as a word.
 */
function ThoughtExperiment({
  content: { prompt, lens = "" },
  slideKey,
  isActive,
  onComplete,
}: ExerciseProps<NonNullable<LessonSlide["thoughtExperiment"]>>): ReactElement {
  return (
    <Card title={translate("Think about it")}>
      <LessonText>{prompt}</LessonText>
      <Comparison
        activityKey={`thought:${slideKey}`}
        isActive={isActive}
        onCompare={onComplete}
        lens={<LessonText>{lens}</LessonText>}
        talkAbout={(answer) => discussThoughtExperiment({ answer, lens, prompt })}
      />
    </Card>
  );
}

// What follows is read by the tutor: its prompts know these words.

function discussThoughtExperiment({ answer, lens, prompt }: { answer: string; lens: string; prompt: string }): void {
  // The student may compare without writing, and `answer` is then empty. The message says so in
  // words, so that the tutor isn't left with a blank section to interpret.
  openAIChatWithExplanation({
    thingToExplain: prompt,
    extraQuestion: "Talk through my answer to this thought experiment with me: what did I see, and what did I miss?",
    contextMessage: `Thought experiment (not graded): ${prompt}

Student answer:
${answer.trim() || "(none; the student asked to see the answer)"}

How the lesson answers it:
${lens}`,
  });
}

function discussWayOfThinkingAnswer({ applyCase, applyQuestion, points }: WayOfThinkingContent, answer: string): void {
  // The points become a list in plain text. An idea "Scale" with the text "compare sizes" gives "-
  // Scale: compare sizes", and without an idea the line is "- compare sizes".
  openAIChatWithExplanation({
    thingToExplain: applyQuestion,
    extraQuestion: "Talk through my answer with me: what did I see, and what did I miss?",
    contextMessage: `Case: ${applyCase}

Question: ${applyQuestion}

Student answer:
${answer.trim() || "(none)"}

What a good answer finds:
${points.map(({ idea, text }) => `- ${idea ? `${idea}: ` : ""}${text}`).join("\n")}`,
  });
}

/**
 * `given` passes on everything but the content, which the switch narrows to the type its view
 * expects. There is no default case, so with strict null checks the type checker reports a kind
 * that is added to `SpecialistContent` but not here.
 */
function SpecialistActivity({ content, ...given }: ExerciseProps<SpecialistContent>): ReactElement {
  switch (content.kind) {
    case "worked_solution":
      return (
        <Card>
          <WorkedSolution content={content} {...given} />
        </Card>
      );
    case "estimate_first":
      return <EstimateFirst content={content} {...given} />;
    case "two_perspectives":
      return <TwoPerspectives content={content} {...given} />;
    case "analogy_bridge":
      return <AnalogyBridgeActivity content={content} {...given} />;
  }
}

/**
 * Picks the one member of the union with this `kind`, so that a view can read its fields without
 * checking the kind again.
 */
type Kind<Name extends SpecialistContent["kind"]> = Extract<SpecialistContent, { kind: Name }>;

function EstimateFirst({ content, slideKey, onComplete }: ExerciseProps<Kind<"estimate_first">>): ReactElement {
  const { question, unit, lowest, highest, answer, explanation = "" } = content;
  // Null means there is no guess yet. The test below is against null and not for a falsy value,
  // because 0 can be a real guess.
  const [estimate, setEstimate] = useActivity<number | null>(`estimate:${slideKey}`, null);
  // The slider starts in the middle, at 25 for a range of 0 to 50. This value is local and is lost
  // on unmount unless the guess is confirmed.
  const [value, setValue] = useState((lowest + highest) / 2);
  // Rounds to three significant digits: 1234 gives "1.23e+3", which `Number` turns back into 1230
  // before it is written in the local style. The trim removes the space left by an empty unit.
  const inUnit = (number: number) => `${Number(number.toPrecision(3)).toLocaleString()} ${unit}`.trim();
  // The slider moves by a hundredth of the range, 0.5 for 0 to 50. If both ends are equal that
  // would be 0, and the step is 1 instead.
  return (
    <Card>
      <p className="mb-3 font-semibold text-lg">
        <LessonText inline>{question}</LessonText>
      </p>
      {estimate === null ? (
        <div className="flex flex-col gap-3">
          <input
            type="range"
            aria-label={question}
            aria-valuetext={inUnit(value)}
            min={lowest}
            max={highest}
            step={(highest - lowest) / 100 || 1}
            value={value}
            onChange={(event) => setValue(Number(event.target.value))}
          />
          <div className="flex items-center justify-between">
            <span className="tabular-nums">{inUnit(value)}</span>
            <Button
              onClick={() => {
                // Keeps the exact value, as rounding is left to the display. Once it is set the
                // slider gives way to the answer, so the guess can't be changed from here.
                setEstimate(value);
                onComplete();
              }}
            >
              {translate("That's my guess")}
            </Button>
          </div>
        </div>
      ) : (
        <div className="flex flex-col gap-2">
          <p>
            {translate("You said {{estimate}}. It is {{answer}}.", {
              estimate: inUnit(estimate),
              answer: inUnit(answer),
            })}
          </p>
          <LessonText>{explanation}</LessonText>
        </div>
      )}
    </Card>
  );
}

/**
 * With `turnOnly` the two perspectives are left out and the new evidence comes first. `Comparison`
 * gets no `talkAbout` here, so this exercise ends with the lesson's answer and offers no talk with
 * the tutor.
 */
function TwoPerspectives({
  content,
  slideKey,
  isActive,
  turnOnly,
  onComplete,
}: ExerciseProps<Kind<"two_perspectives">>): ReactElement {
  // The names serve as React keys, so the perspectives need different ones. Their colours go by
  // position.
  const { perspectives, exercise } = content;
  return (
    <Card>
      {!turnOnly && (
        <div className="mb-4 grid gap-3 sm:grid-cols-2">
          {perspectives.map(({ name, text }, i) => (
            <div key={name} className="rounded-md p-3" style={{ background: colourOf(i).fill }}>
              <p className="font-semibold">{name}</p>
              <LessonText>{text}</LessonText>
            </div>
          ))}
        </div>
      )}
      <p className="font-semibold text-ui zq-clr-content-secondary">{translate("New evidence")}</p>
      <LessonText>{exercise.case}</LessonText>
      <p className="mt-2 font-semibold">
        <LessonText inline>{exercise.question}</LessonText>
      </p>
      <Comparison
        activityKey={`perspectives:${slideKey}`}
        isActive={isActive}
        onCompare={onComplete}
        lens={<LessonText>{exercise.answer ?? ""}</LessonText>}
      />
    </Card>
  );
}

/**
 * The limits stay hidden behind the button until the student asks for them, and that press is what
 * completes the exercise. With `turnOnly` the analogy and its mappings are left out, but the
 * button remains.
 */
function AnalogyBridgeActivity({
  content,
  slideKey,
  turnOnly,
  onComplete,
}: ExerciseProps<Kind<"analogy_bridge">>): ReactElement {
  const { target, analogy, mappings, limits } = content;
  // The flag is kept by slide and not in local state, so the choice between button and limits
  // follows what was kept under this key.
  const [isCompleted, setCompleted] = useActivity(`analogy:${slideKey}`, false);
  return (
    <Card data-test="Interactive Learn Analogy Bridge">
      {!turnOnly && (
        <>
          <p className="font-semibold text-xl">{target}</p>
          <LessonText>{analogy}</LessonText>
          <ul className="my-4 flex flex-col gap-2">
            {mappings.map(({ source, target: meant, why }) => (
              <li key={source} className="rounded-md border px-3 py-2">
                <p className="font-semibold">
                  {source} → {meant}
                </p>
                <LessonText>{why}</LessonText>
              </li>
            ))}
          </ul>
        </>
      )}
      {isCompleted ? (
        <div className="rounded-md bg-(--warning-soft) px-4 py-3">
          <p className="font-semibold">{translate("Where the analogy breaks")}</p>
          <ul className="list-disc ps-5">
            {limits.map((limit) => (
              <li key={limit}>
                <LessonText inline>{limit}</LessonText>
              </li>
            ))}
          </ul>
        </div>
      ) : (
        <Button
          data-test="Interactive Learn Analogy Limits"
          onClick={trackClick("activity", "AnalogyBridge", "Interactive Learn Analogy Limits", () => {
            // Setting the flag replaces the button with the limits, which leaves nothing to press
            // a second time.
            setCompleted(true);
            onComplete();
          })}
        >
          {translate("Where does the analogy break?")}
        </Button>
      )}
    </Card>
  );
}

/** Two things that are easily taken for each other. */
export function ConfusionAnswer({ data, slideText }: { data: ConfusionData; slideText: string }): ReactElement {
  const { mixUp, answer, example, takeaway, terms } = data;
  // Double asterisks are taken out of the mix-up, and blank parts are dropped so that no stray
  // space remains. "**Mass** is weight." and "No, it isn't." become "Mass is weight. No, it
  // isn't."
  const main = [mixUp.replaceAll("**", ""), answer].filter((part) => part.trim()).join(" ");
  // The example follows after an empty line, as a paragraph of its own. If it is blank, no empty
  // line is left at the end.
  const text = [main, example].filter((part) => part.trim()).join("\n\n");
  return (
    <div data-test="Interactive Learn Confusion Answer" className="text-base">
      <LessonText terms={terms} contextText={`${slideText}\n\n${text}`.trim()}>
        {text}
      </LessonText>
      {takeaway && (
        <div className="mt-3 rounded-md bg-(--success-soft) px-4 py-3">
          <p className="font-semibold text-(--success) text-ui">{translate("Remember")}</p>
          <LessonText>{takeaway.replaceAll("**", "")}</LessonText>
        </div>
      )}
    </div>
  );
}

/**
 * The frame shared by the exercises. What is left in `rest`, such as `data-test`, goes onto the
 * section itself, and without a title no heading is drawn.
 */
function Card({
  title,
  children,
  ...rest
}: {
  title?: string;
  children: ReactNode;
  "data-test"?: string;
}): ReactElement {
  return (
    <section className="rounded-lg border p-6 text-base shadow-10 zq-clr-background-elevated" {...rest}>
      {title && <h3 className="mb-2 font-semibold text-ui zq-clr-content-secondary">{title}</h3>}
      {children}
    </section>
  );
}
