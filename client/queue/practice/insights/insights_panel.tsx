/*
 * Shows what an AI can say about a card, followed by the places the card comes from. AiInsights
 * first settles which sections to show, then mounts one component for each, and these ask for
 * their own content as they mount. Written sections stream their text, while images and the check
 * of the card come through useAnswerOnce as one answer. InsightFrame gives the sections a common
 * look for loading, failure and emptiness. Sections that weren't chosen are left as chips, and a
 * click on one appends it to those shown. Requests made through useAnswerOnce, and the choice of
 * sections, are aborted on unmount.
 */
import { Children, type ReactElement, type ReactNode, useEffect, useState } from "react";
import { getPromptBucketForLessonSource, isMcatLessonSource } from "#client/ai_calls/calls/ai_call.ts";
import { silentAiErrors } from "#client/ai_calls/calls/ai_call_error.ts";
import { mayUseAi } from "#client/ai_calls/calls/may_use_ai.ts";
import { readEtymology } from "#client/ai_calls/replies/term_ideas.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";
import { getDateFormat } from "#client/settings/date_format.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { Spinner } from "#client/ui/controls/spinner.tsx";
import { useAIPromptStream } from "#client/ui/hooks/use_ai_prompt_stream.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { PlusIcon, SparklesOneIcon } from "#client/ui/icons/icons.ts";
import { ReplyView } from "#client/ui/markdown/reply_view.tsx";
import { tutorChat } from "../needs.ts";
import { CardPlaces } from "./card_places.tsx";
import { ImageShifter } from "./image_shifter.tsx";
import {
  chooseInsightSections,
  dayOfEvent,
  findCardProblem,
  findInsightImages,
  flashcardOf,
  type InsightSection,
  type InsightTexts,
  offeredInsightSections,
  promptOfInsight,
  readAcronymSentences,
  readTimeline,
  type TimelineEvent,
  textOfInsight,
  titleOfInsight,
} from "./insight_sections.ts";

const { AI_DATA, CORRECTNESS_CHECKED_AT_GENERATION, SHOW_AI_FLASHCARD_EXPLANATION } = ZibFieldKeys;

interface InsightsPanelProps {
  zib: ZibObject;
  texts: InsightTexts;
}

/** What there is to know about a card beside itself. */
export function InsightsPanel({ hasAi, ...card }: InsightsPanelProps & { hasAi: boolean }): ReactElement {
  // Without AI just the places are rendered, so none of the requests below is made.
  return (
    <>
      {hasAi && <AiInsights {...card} />}
      <CardPlaces zib={card.zib} />
    </>
  );
}

/** What an AI has to say about the card. It chooses what comes first, the user can have the rest too. */
function AiInsights({ texts, zib }: InsightsPanelProps): ReactElement {
  const offered = useReactive(() => offeredInsightSections(texts), [texts], "insightSections");
  const mayExplain = offered.includes("Explanation");
  // Of a saved deck only its document says so.
  const isWanted = [zib, ...zib.getAncestors()].some((each) => each[SHOW_AI_FLASHCARD_EXPLANATION]);
  // Both are needed: the wish, set on the card or on one of its ancestors, and a section that its
  // texts allow.
  const isToBeExplained = mayExplain && isWanted;
  // Undefined means that nothing is decided yet and shows the spinner. An empty list is a decision
  // too: no section appears, but the chips do.
  const [shown, setShown] = useState<readonly InsightSection[] | undefined>(
    isToBeExplained ? ["Explanation"] : undefined,
  );
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each card
  useEffect(() => {
    // The first section is settled already, so no model has to choose. The others can still be
    // added through the chips.
    if (isToBeExplained) return;
    const stop = new AbortController();
    // A failed choice becomes an empty one. That ends the spinner, and the Explanation steps in
    // below if it is offered.
    const first = chooseInsightSections(texts, zib, stop.signal).catch((): InsightSection[] => []);
    void first.then((chosen) => {
      // The promise can still settle after the cleanup has aborted it, and its answer is then
      // dropped.
      if (stop.signal.aborted) return;
      // Cards of the curriculum always have one.
      const isExplained = mayExplain && (chosen.length === 0 || isMcatLessonSource(zib));
      // The Explanation goes first, and the Set removes its second mention: a choice of Image and
      // Explanation becomes Explanation, Image. Without this two sections would share a React key.
      setShown(isExplained ? [...new Set<InsightSection>(["Explanation", ...chosen])] : chosen);
    });
    return () => stop.abort();
  }, []);
  // This holds back the check of the card too, as CardCheck mounts once the sections are known.
  if (!shown) return <Spinner size={18} />;
  return (
    <>
      <CardCheck texts={texts} zib={zib} />
      {shown.map((section) =>
        section === "Image" ? (
          <InsightImage key={section} texts={texts} zib={zib} />
        ) : (
          <WrittenInsight key={section} section={section} texts={texts} zib={zib} />
        ),
      )}
      <AddInsightChips
        actions={offered.filter((section) => !shown.includes(section))}
        onAdd={(section) => setShown([...shown, section])}
      />
    </>
  );
}

interface WrittenInsightProps extends InsightsPanelProps {
  /**
   * Images are looked up rather than written, so they have InsightImage and no prompt here.
   */
  section: Exclude<InsightSection, "Image">;
}

function WrittenInsight({ section, texts, zib }: WrittenInsightProps): ReactElement {
  const { done, error, text } = useAIPromptStream({
    ...promptOfInsight(section, texts, isMcatLessonSource(zib)),
    about: [zib],
    bucket: getPromptBucketForLessonSource(zib),
    shouldRun: true,
    errorHandlers: silentAiErrors,
  });
  // Read anew from the text at each render, also while the reply is still growing. The timeline is
  // drawn from these events, and the text itself isn't shown for this section.
  const events = section === "Historical Timeline" ? readTimeline(text) : [];
  // An empty text would count as something that is shown.
  const said = saidIn(section, text, { isWhole: done, acronym: texts.acronym }) || undefined;
  const { goOnFrom } = tutorChat();
  // The button to the tutor needs more than this permission: a finished Explanation with some
  // text, and a tutorChat that provides goOnFrom.
  const mayGoOn = useReactive(() => mayUseAi([zib], AiFeature.AiTutor), [zib], "mayGoOnInChat");
  return (
    <InsightFrame section={section} isLoading={!done} hasFailed={!!error}>
      {events.length > 0 && <Timeline events={events} />}
      {section !== "Historical Timeline" && said && (
        <ReplyView isGrowing={!done} explained={{ surface: "ai-explanation", zib }}>
          {said}
        </ReplyView>
      )}
      {section === "Explanation" && said && done && goOnFrom && mayGoOn && (
        <Button
          kind="quiet"
          size="small"
          isInLine
          className="mt-1 flex!"
          startEnhancer={SparklesOneIcon}
          onClick={() => goOnFrom(flashcardOf(texts), said)}
        >
          {translate("Go on in AI Tutor")}
        </Button>
      )}
    </InsightFrame>
  );
}

function saidIn(
  section: InsightSection,
  text: string,
  { acronym = "", isWhole }: { acronym?: string; isWhole: boolean },
) {
  // An etymology is read from the finished reply alone. Until then this gives false, so the frame
  // stays empty and keeps its spinner, while other sections show their text as it grows.
  if (section === "Etymology") return isWhole && readEtymology(text);
  return section === "Mnemonic Acronym" ? readAcronymSentences(text, acronym) : textOfInsight(text);
}

interface InsightFrameProps {
  section: InsightSection;
  isLoading: boolean;
  hasFailed: boolean;
  /** Nothing when there is nothing to say, or not yet. */
  children: ReactNode;
}

/**
 * Content wins over both other states: if a stream fails after some text has arrived, the text
 * stays and no failure is reported. The spinner and the messages are for an empty frame.
 */
function InsightFrame({ children, hasFailed, isLoading, section }: InsightFrameProps): ReactElement {
  // toArray leaves out null, undefined and booleans, so a child written as a condition that
  // doesn't hold counts as nothing. An empty string would be counted.
  const isEmpty = Children.toArray(children).length === 0;
  return (
    <section>
      <h3 className="mb-1 font-semibold text-ui zq-clr-content-secondary">{titleOfInsight(section)}</h3>
      {children}
      {isEmpty && isLoading && <Spinner size={16} />}
      {isEmpty && !isLoading && (
        <p className="text-ui zq-clr-content-tertiary">
          {hasFailed ? translate("The AI could not be reached.") : translate("There is nothing to add.")}
        </p>
      )}
    </section>
  );
}

function Timeline({ events }: { events: readonly TimelineEvent[] }): ReactElement {
  // The format is read reactively, so the dates follow a change of the setting while the timeline
  // is open.
  const format = useReactive(getDateFormat, [], "timelineDates");
  return (
    <ol className="grid grid-cols-[max-content_1fr] gap-x-4 gap-y-1.5">
      {events.map(({ text, when }) => (
        <li key={`${when} ${text}`} className="col-span-2 grid grid-cols-subgrid">
          <span className="font-semibold tabular-nums zq-clr-content-secondary">{dayOfEvent(when, format)}</span>
          <ReplyView inline>{text}</ReplyView>
        </li>
      ))}
    </ol>
  );
}

function InsightImage({ texts, zib }: InsightsPanelProps): ReactElement {
  // The result is missing both while loading and after a failure. The empty default covers the
  // two, and the frame tells them apart by the flags.
  const { isLoading, result = [], hasFailed } = useAnswerOnce((signal) => findInsightImages(texts, zib, signal));
  // Pictures that don't load are remembered by address and filtered out. When the last one goes,
  // the frame is empty without having failed and says that there is nothing to add.
  const [brokenUrls, setBrokenUrls] = useState<readonly string[]>([]);
  const images = result.filter(({ url }) => !brokenUrls.includes(url));
  return (
    <InsightFrame section="Image" isLoading={isLoading} hasFailed={hasFailed}>
      {images.length > 0 && (
        <ImageShifter images={images} onLoadError={({ url }) => setBrokenUrls((before) => [...before, url])} />
      )}
    </InsightFrame>
  );
}

/**
 * A key inside the card's stored AI data: under another name, choices made earlier would no longer
 * be found.
 */
const IGNORED = "IGNORE_CARD_CORRECTNESS_CHECK";

/** Tells of a mistake in the card, unless the user wants to hear nothing of it. */
function CardCheck({ texts, zib }: InsightsPanelProps): ReactElement | null {
  const { isIgnored, isOn } = useReactive(
    () => ({
      isIgnored: !!(zib.reactOnUpdates() ?? zib).getAIData()?.[IGNORED],
      // Of a generated card somebody has looked already.
      isOn: enableAIFeatures(AiFeature.FlashcardInsightsCorrectness) && !zib[CORRECTNESS_CHECKED_AT_GENERATION],
    }),
    [zib],
    "cardCheck",
  );
  const ignore = (isToBeIgnored: boolean) => {
    // The update replaces the AI data as a whole, so the current data is fetched first and spread
    // into the new value. Otherwise its other entries would be lost.
    const data = (zib.refind({ reactive: false }) ?? zib).getAIData();
    void zib.update({ [AI_DATA]: { ...data, [IGNORED]: isToBeIgnored } });
  };
  if (!isOn) return null;
  // The problem is looked for by the notice itself, so an ignored card causes no request. Taking
  // the choice back mounts the notice and starts the search.
  if (!isIgnored) return <CardProblemNotice texts={texts} zib={zib} onIgnore={() => ignore(true)} />;
  return (
    <p className="flex items-center gap-3 text-ui zq-clr-content-tertiary">
      {translate("You previously chose to ignore an AI suggestion that this card was incorrect.")}
      <Button kind="quiet" size="small" onClick={() => ignore(false)}>
        {translate("Show AI Suggestion")}
      </Button>
    </p>
  );
}

function CardProblemNotice({ onIgnore, texts, zib }: InsightsPanelProps & { onIgnore(): void }): ReactElement | null {
  const { result: problem } = useAnswerOnce((signal) => findCardProblem(texts, zib, signal));
  // Loading, a failure and a card without a problem all look the same here: the check stays silent
  // unless it has found something.
  if (!problem) return null;
  return (
    <section role="status" className="flex items-start gap-3">
      <div className="grow">
        <h3 className={`mb-1 font-semibold text-ui ${problem.isError ? "text-(--danger)" : "text-(--warning)"}`}>
          {problem.label}
        </h3>
        {problem.reason && <ReplyView>{problem.reason}</ReplyView>}
      </div>
      <Button kind="quiet" size="small" onClick={onIgnore}>
        {translate("Ignore")}
      </Button>
    </section>
  );
}

/** What is asked when the view appears, and given up when it goes. */
function useAnswerOnce<T>(ask: (signal: AbortSignal) => Promise<T | undefined>) {
  const [state, setState] = useState<{ isLoading: boolean; hasFailed: boolean; result?: T }>({
    isLoading: true,
    hasFailed: false,
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each card
  useEffect(() => {
    // Each mount has its own controller. The effect has no dependencies, so a changed ask is not
    // run again, and another card needs a new mount.
    const stop = new AbortController();
    const finish = (answer: { hasFailed: boolean; result?: T }) => {
      // After an abort nothing may be set any more. The state is replaced as a whole, so a failure
      // carries no result.
      if (!stop.signal.aborted) setState({ isLoading: false, ...answer });
    };
    // An aborted request that rejects ends in the second handler as well, where finish drops it
    // instead of showing a failure.
    ask(stop.signal).then(
      (result) => finish({ hasFailed: false, result }),
      () => finish({ hasFailed: true }),
    );
    return () => stop.abort();
  }, []);
  return state;
}

interface AddInsightChipsProps {
  actions: readonly InsightSection[];
  onAdd(section: InsightSection): void;
}

function AddInsightChips({ actions, onAdd }: AddInsightChipsProps): ReactElement | null {
  // With each section shown there is nothing left to add, and the heading goes along with the
  // chips.
  if (actions.length === 0) return null;
  return (
    <div>
      <p className="mb-2 text-ui zq-clr-content-tertiary">{translate("Add an insight")}</p>
      <div className="flex flex-wrap gap-2">
        {actions.map((section) => (
          <button
            key={section}
            type="button"
            className="group flex h-7 items-center gap-0 rounded-full border px-3 text-ui transition-[gap] hover:gap-1.5 hover:zq-clr-border-accent"
            onClick={() => onAdd(section)}
          >
            <PlusIcon size={14} className="w-0 transition-[width] group-hover:w-3.5" />
            {titleOfInsight(section)}
          </button>
        ))}
      </div>
    </div>
  );
}
