/*
 * Shows a YouTube video above its transcript, with menus for speed and pauses, and with questions
 * laid over the video when it stops after a part. One controller for each source and video stands
 * in the middle: events of the player go into it, and its reactive state comes back as the rate,
 * the pause, the text and the sentence being said. Presses on sentences and times go to the
 * controller too, not to the player directly. An error of the unplayable kind replaces the whole
 * page, any other only the transcript, so that the video can still be watched.
 */
import {
  type ReactElement,
  type ReactNode,
  type RefObject,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from "react";
import { openCardDialog } from "#client/ai/cards/open_card_dialog.tsx";
import { getStandardAiErrorMessage, makeAiCallError } from "#client/ai_calls/calls/ai_call_error.ts";
import { matchesShortcutAction, useKeyHint } from "#client/editor/keys/key_bindings.ts";
import { openFilteredQueue } from "#client/model/decks/practice_entries.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { minutesAndSeconds } from "#client/runtime/values/clock_text.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { ipcOpenExternal } from "#client/runtime/window/desktop_host.ts";
import { AiFeature, isMagicCopyPasteEnabled } from "#client/settings/ai_features.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { noServerText } from "#client/storage/backend/backend_request.ts";
import { ReEnableAiFeatureButton } from "#client/ui/controls/ai_feature_notice.tsx";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { EmptyState } from "#client/ui/controls/empty_state.tsx";
import { labelOfSpeed, playbackSpeedOptions } from "#client/ui/controls/sound_controls.tsx";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { Explained } from "#client/ui/display/explained.tsx";
import { useAsync, useAsyncAction } from "#client/ui/hooks/use_async.ts";
import { useLatestRef } from "#client/ui/hooks/use_latest_ref.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { ChevronUpDownIcon, FlashcardsPlusIcon, VideoIcon } from "#client/ui/icons/icons.ts";
import { Menu } from "#client/ui/popups/menu.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { recordMcatContentViewed } from "../curriculum_widgets.tsx";
import { GuidedQuestionList } from "../summary/questions/guided_question_list.tsx";
import type { GuidedAnswer, GuidedQuestion } from "../summary/questions/guided_questions.ts";
import { openCurriculumQuiz } from "./curriculum_quiz.ts";
import { enterVideo, takeStartOfVideo } from "./open_videos.ts";
import { type SentenceNumber, startOfSentence, type VideoText } from "./sentences.ts";
import { curriculumLessonOf } from "./video_calls.ts";
import { autoPauseFrequency, type UnplayableKind, VideoLearningPageController } from "./video_controller.ts";
import type { AutoPauseFrequency, SectionRange, VideoSection } from "./video_sections.ts";
import { addressOfPlayer, connectYoutubePlayer } from "./youtube_player.ts";

/**
 * Shared by the page, which sets it, and `isInView`, which looks for it. If the two differed,
 * every sentence would count as in view and the text would pull the reader back at each new one.
 */
const SCROLLER = "data-transcript-scroller";

/** A video with its words, in parts that one can jump to and be asked about. */
export function VideoLearningPage({ source, videoId }: { source: ZibObject; videoId: string }): ReactElement {
  // Another source or video gets a new controller. The effects below depend on it, so they
  // register and connect anew with it.
  const controller = useMemo(() => new VideoLearningPageController(source, videoId), [source, videoId]);
  // What is left in `said` is handed on to `Words` as its text, sections and sentence.
  const { errorType, isPlaying, pausedAfter, rate, ...said } = useReactive(
    () => controller.state.get(),
    [controller],
    "VideoLearningPage",
  );
  const lessonId = curriculumLessonOf(source);
  const frame = useRef<HTMLIFrameElement>(null);
  // Reading the start also deletes it, so it is read once and held in state. Read at each render,
  // it would be 0 the second time, and the changed address would load the player again.
  const [start] = useState(() => takeStartOfVideo(source._id));
  // The effect hands back what `enterVideo` returns, which takes the entry away on leaving. While
  // it is there, `playVideoFrom` seeks in this page instead of opening the source.
  useEffect(() => enterVideo(source._id, (seconds) => controller.seekTo(seconds)), [source, controller]);
  useEffect(() => {
    const player = connectYoutubePlayer(frame.current!, {
      onPlaying: (isOn) => controller.onPlaying(isOn),
      onProgress: (progress) => controller.onProgress(progress),
      onRate: (next) => controller.onRate(next),
      onError: (code) => controller.onError(code),
    });
    controller.connect(player);
    void controller.init();
    // Runs on leaving the page and before another controller connects, so that an old player does
    // not go on reporting to a controller that is no longer shown.
    return () => player.dispose();
  }, [controller]);
  // Stands below the hooks because React needs the same ones at each render. The cast holds only
  // while every error type with this prefix is an `UnplayableKind`; another one would show no
  // reason.
  if (errorType?.startsWith("video_unplayable")) {
    return <Unplayable kind={errorType as UnplayableKind} videoId={videoId} />;
  }
  // The player and the pause lie in the same grid cell, so the pause covers the video and the cell
  // grows with the taller of them. The width limit keeps the video at 52% of the window's height:
  // in a window 900 pixels high it is at most 832 wide and 468 high. The key is the first sentence
  // of the paused range, so a pause after another part starts with fresh state.
  return (
    <div className="@container flex h-full flex-col">
      <div className="flex shrink-0 justify-center bg-black">
        {/* Questions need more room than a small video has. Then what stands below moves down. */}
        <div className="grid w-full max-w-[calc(52vh*16/9)]">
          <iframe
            ref={frame}
            title={translate("Video")}
            src={addressOfPlayer(videoId, start)}
            allow="autoplay; encrypted-media; fullscreen; picture-in-picture"
            referrerPolicy="strict-origin-when-cross-origin"
            className="col-start-1 row-start-1 aspect-video w-full border-0"
          />
          {pausedAfter && !isPlaying && (
            <Pause
              key={pausedAfter.sections[0]!.smallestSentenceNumberInSection}
              controller={controller}
              range={pausedAfter}
            />
          )}
        </div>
      </div>
      <div className="flex shrink-0 flex-wrap items-center gap-1 border-b px-3 py-1.5">
        <SpeedMenu rate={rate} onChange={controller.setRate} />
        <AutoPauseMenu controller={controller} />
        {lessonId && <CurriculumQuiz video={source} lessonId={lessonId} />}
        <a className="ms-auto text-ui" href={addressOnYoutube(videoId)} target="_blank" rel="noreferrer">
          {translate("Watch on YouTube")}
        </a>
      </div>
      <div {...{ [SCROLLER]: "" }} className="min-h-0 flex-1 overflow-y-auto px-6 py-6">
        <div className="mx-auto max-w-[680px]">
          {errorType ? (
            <NoText errorType={errorType} onRetry={() => void controller.init()} />
          ) : (
            <Words controller={controller} {...said} />
          )}
        </div>
      </div>
    </div>
  );
}

function SpeedMenu({ rate, onChange }: { rate: number; onChange(rate: number): void }): ReactElement {
  const increaseKey = useKeyHint("IncreaseLearningPagePlaybackRate") ?? "";
  const decreaseKey = useKeyHint("DecreaseLearningPagePlaybackRate") ?? "";
  // Held in a ref so that the one listener on the window uses the rate and `onChange` of the
  // latest render, without being taken off and added again at each change.
  const step = useLatestRef((event: KeyboardEvent) => {
    // Keys pressed in a field or a dialog belong to that. The target can also be the document or
    // window, which has no `closest`, hence the optional call.
    const isTyping = (event.target as Element).closest?.("input, textarea, [contenteditable], [role=dialog]");
    const up = matchesShortcutAction(event, "IncreaseLearningPagePlaybackRate");
    if (isTyping || event.defaultPrevented || !(up || matchesShortcutAction(event, "DecreaseLearningPagePlaybackRate")))
      return;
    event.preventDefault();
    // One place up or down in the list: with options 1, 1.5 and 2, a rate of 1.5 goes to 2 or to
    // 1. Beyond either end there is no entry, and the rate stays as it is.
    const next = playbackSpeedOptions[playbackSpeedOptions.indexOf(rate) + (up ? 1 : -1)];
    if (next) onChange(next);
  });
  useEffect(() => {
    const listen = (event: KeyboardEvent) => step.current(event);
    addEventListener("keydown", listen);
    return () => removeEventListener("keydown", listen);
  }, [step]);
  const hint = translate("Click to change, or use {{increaseKey}} / {{decreaseKey}}", { increaseKey, decreaseKey });
  return (
    <Menu
      options={playbackSpeedOptions.map((each) => ({
        label: labelOfSpeed(each),
        isSelected: each === rate,
        action: () => onChange(each),
      }))}
    >
      <Button
        kind="quiet"
        className="tabular-nums"
        aria-label={`${translate("Video Playback Speed")}: ${labelOfSpeed(rate)}`}
        title={`${translate("Video Playback Speed")}\n${hint}`}
      >
        {labelOfSpeed(rate)}
      </Button>
    </Menu>
  );
}

/**
 * The names are made inside the function so that `translate` runs when a label is drawn, not when
 * the module loads. The lookup by type also demands a name for each frequency.
 */
const nameOfFrequency = (frequency: AutoPauseFrequency): string => {
  const names = {
    frequently: translate("Frequently"),
    occasionally: translate("Occasionally"),
    rarely: translate("Rarely"),
    never: translate("Never"),
  };
  return names[frequency];
};

function AutoPauseMenu({ controller }: { controller: VideoLearningPageController }): ReactElement {
  // The setting lives outside the controller, so it is the same for whichever video is open.
  const present = useReactive(() => autoPauseFrequency.get(), [], "AutoPauseMenu");
  return (
    <Menu
      options={[
        { heading: translate("Auto-Pause Frequency") },
        ...(["frequently", "occasionally", "rarely", "never"] as const).map((frequency) => ({
          label: nameOfFrequency(frequency),
          isSelected: frequency === present,
          // Pauses are planned anew only once the setting has been stored. Planned at once, they
          // could still follow the old frequency.
          action: () => void autoPauseFrequency.set(frequency).then(() => controller.planPauses()),
        })),
      ]}
    >
      <Button kind="quiet" endEnhancer={ChevronUpDownIcon}>
        {translate("Pauses: {{frequency}}", { frequency: nameOfFrequency(present).toLowerCase() })}
      </Button>
    </Menu>
  );
}

function CurriculumQuiz({ lessonId, video }: { lessonId: string; video: ZibObject }): ReactElement {
  // Counts as viewed when the button appears, which is when a video with a lesson is shown, and
  // not when the quiz is opened. The empty list keeps later renders from recording it again.
  useEffect(() => void recordMcatContentViewed(), []);
  const open = useAsyncAction(async () => {
    try {
      // Awaited so that a failure lands in the `catch` below. A lesson without a quiz is one:
      // `findCurriculumQuiz` throws with a translated text, which the user then reads in the
      // toast.
      await openCurriculumQuiz(video, lessonId);
    } catch (error) {
      toast.error(messageOf(error));
    }
  });
  return (
    <Button kind="quiet" isLoading={open.isLoading} onClick={() => void open.run()}>
      {translate("Quiz for this lesson")}
    </Button>
  );
}

interface WordsProps {
  controller: VideoLearningPageController;
  text?: VideoText;
  /**
   * Missing or empty, the transcript is drawn as a single part without a title.
   */
  sections?: readonly VideoSection[];
  sentence?: SentenceNumber;
}

/** What is said, part by part. A press on a sentence leads there. */
function Words({ controller, text, sections, sentence }: WordsProps): ReactElement {
  const mayMakeCards = useReactive(isMagicCopyPasteEnabled, [], "videoCards");
  // The element of the sentence said last, shared by all sentences of all parts. Null means that
  // the next one said is scrolled to in any case.
  const lastSaid = useRef<HTMLElement>(null);
  if (!text) return <CenteredSpinner label={translate("Loading the transcript…")} />;
  const last = (text.sentences.length - 1) as SentenceNumber;
  // For jumps from a bullet, whose sentence may be far out of view. Forgetting the last element
  // makes the text follow to the new place, even if the reader had scrolled away before.
  const goTo = (number: SentenceNumber) => {
    lastSaid.current = null;
    controller.goToSentence(number);
  };
  // Carries just the fields that are read below, hence the cast. Its empty title leaves out the
  // heading and, with it, the button for flashcards.
  const whole = [{ title: "", bullets: [], smallestSentenceNumberInSection: 0, biggestSentenceNumberInSection: last }];
  return (
    <>
      {(sections?.length ? sections : (whole as unknown as VideoSection[])).map((section) => {
        const { smallestSentenceNumberInSection: from, biggestSentenceNumberInSection: to, title } = section;
        // Both ends of a part belong to it, while `slice` leaves out its end: a part from 4 to 6
        // needs `slice(4, 7)`.
        const own = text.sentences.slice(from, to + 1);
        const makeCards = () =>
          openCardDialog({
            title,
            sections: [{ title, text: own.map((each) => each.text).join(" ") }],
            place: { parent: controller.source, heading: title },
            source: controller.source,
          });
        return (
          <section key={from} className="group mb-8">
            {title && (
              <div className="mb-2 flex items-center justify-between gap-2">
                <h2 className="font-semibold text-lg">{title}</h2>
                {mayMakeCards && (
                  <IconButton icon={FlashcardsPlusIcon} label={translate("Make flashcards")} onClick={makeCards} />
                )}
              </div>
            )}
            {section.bullets.length > 0 && (
              <ul className="mb-3 list-disc ps-5 text-base">
                {section.bullets.map(({ text: point, sentence: place }) => (
                  <li key={point}>
                    {point}
                    {place !== undefined && (
                      <button
                        type="button"
                        className="ms-2 rounded-full border px-2 text-sm tabular-nums zq-clr-content-secondary hover:zq-clr-border-accent"
                        onClick={() => {
                          // Not awaited, so the jump does not wait for the record.
                          void recordUsage("LearningPageClickedCitationSentence", { sentenceNumber: place });
                          goTo(place);
                        }}
                      >
                        {minutesAndSeconds(Math.floor(startOfSentence(text, place)))}
                      </button>
                    )}
                  </li>
                ))}
              </ul>
            )}
            <p className="text-base zq-clr-content-secondary">
              <Explained text={{ surface: "video-learning-page", zib: controller.source, onlyTerms: true }}>
                {own.map((each, i) => {
                  // From the place within the part back to the number in the whole text: in a part
                  // that begins at 12, the fourth sentence has `i` 3 and number 15. The controller
                  // and the mark of what is said both count that way. A press needs no `goTo`,
                  // since the pressed sentence is in view already.
                  const number = (from + i) as SentenceNumber;
                  return (
                    <Sentence
                      key={number}
                      isSaid={number === sentence}
                      lastSaid={lastSaid}
                      onPress={() => controller.goToSentence(number)}
                    >
                      {each.text}
                    </Sentence>
                  );
                })}
              </Explained>
            </p>
          </section>
        );
      })}
    </>
  );
}

interface SentenceProps {
  isSaid: boolean;
  /** Nothing where the user wants to be led to the next one, wherever they read. */
  lastSaid: RefObject<HTMLElement | null>;
  /**
   * Not called when something inside the sentence has already prevented the default of the click.
   */
  onPress(): void;
  children: ReactNode;
}

/** The text follows what is said until the reader scrolls away from that, and again once it is back in view. */
function Sentence({ isSaid, lastSaid, onPress, children }: SentenceProps): ReactElement {
  const element = useRef<HTMLButtonElement>(null);
  // Runs before the browser paints, so the mark and the scrolling appear together. It acts when a
  // sentence becomes the one said, not at each render, so a reader who scrolls during a long
  // sentence is left alone until the next begins.
  useLayoutEffect(() => {
    if (!isSaid) return;
    // The question is whether the previous sentence can be seen, not the new one, which may lie
    // just below the edge. With "nearest", nothing moves if the new one is fully in view.
    if (!lastSaid.current || isInView(lastSaid.current)) element.current?.scrollIntoView({ block: "nearest" });
    // Set even when nothing was scrolled, which is how following starts again. Say the reader is
    // away when sentence 7 begins: the text stays, but 7 is remembered. If they have scrolled back
    // to 7 by the time 8 begins, 8 is led into view.
    lastSaid.current = element.current;
  }, [isSaid, lastSaid]);
  return (
    <>
      <button
        ref={element}
        type="button"
        aria-current={isSaid || undefined}
        data-explained
        className={`inline rounded-sm text-start hover:zq-clr-content-primary ${isSaid ? "bg-(--mark-yellow) zq-clr-content-primary" : ""}`}
        // A press on a term has explained it.
        onClick={(event) => event.defaultPrevented || onPress()}
      >
        {children}
      </button>{" "}
    </>
  );
}

/**
 * A part of the element is enough. With a scroller from 300 to 800, a sentence from 790 to 820 is
 * in view, and one from 800 to 830 is not. Without a scroller around it, an element counts as in
 * view.
 */
function isInView(element: HTMLElement): boolean {
  const view = element.closest(`[${SCROLLER}]`)?.getBoundingClientRect();
  const { top, bottom } = element.getBoundingClientRect();
  return view === undefined || (bottom > view.top && top < view.bottom);
}

/** Over the video, at the end of some parts of it. */
function Pause({ controller, range }: { controller: VideoLearningPageController; range: SectionRange }): ReactElement {
  // Undefined while the questions are being fetched, which shows the spinner. An empty list is an
  // answer of its own and leads to the open question about what is remembered.
  const questions = useAsync(() => controller.questionsOf(range), [controller, range]);
  // Takes no range, but is asked again for each one, so the number on the button belongs to this
  // pause. Until there are cards the button is left out.
  const cards = useAsync(() => controller.getCramItems(), [controller, range]) ?? [];
  // Read once, when the pause appears; from then on `show` keeps this copy up to date.
  const [answers, setAnswers] = useState(() => controller.getAnswers());
  // Copies the map, because React would not draw again for the same one changed in place. Answers
  // go by the words of the question, so a second answer to it replaces the first.
  const show = ({ question }: GuidedQuestion, answer: GuidedAnswer) =>
    setAnswers((before) => new Map(before).set(question, answer));
  // Only a submitted answer is also stored with the controller. A request to explain goes to
  // `show` alone and changes just what is on screen.
  const submit = (question: GuidedQuestion, answer: GuidedAnswer) => {
    controller.storeAnswer(question, answer);
    show(question, answer);
  };
  // "Go on" does not depend on the questions, so the user can leave the pause while they are still
  // being written. The panel scrolls by itself once it reaches 70% of the window's height.
  return (
    <div className="z-10 col-start-1 row-start-1 flex max-h-[70vh] flex-col overflow-y-auto border-b p-6 zq-clr-background-primary">
      <p className="text-ui zq-clr-content-secondary">{range.sections.map(({ title }) => title).join(" · ")}</p>
      {questions === undefined && <CenteredSpinner label={translate("Writing questions…")} />}
      {questions && questions.length > 0 && (
        <GuidedQuestionList
          className="mt-4"
          {...{ questions, answers }}
          source={controller.source}
          onAnswerSubmitted={submit}
          onExplainRequested={show}
        />
      )}
      {questions?.length === 0 && (
        <p className="my-4 font-semibold text-lg">{translate("What do you remember of this part?")}</p>
      )}
      <div className="mt-auto flex gap-2 pt-2">
        <Button kind="primary" onClick={controller.play}>
          {translate("Go on")}
        </Button>
        {cards.length > 0 && (
          <Button
            onClick={() =>
              openFilteredQueue(
                cards.map(({ _id }) => _id),
                controller.source.owner,
                { all: true },
              )
            }
          >
            {translate("Practice {{count, number}}", { count: cards.length })}
          </Button>
        )}
      </div>
    </div>
  );
}

/**
 * Picks the words for a missing transcript, and whether to offer another try, which runs the
 * controller's `init` again. Having no server, no credits, no speech or too long a text gets no
 * button.
 */
function NoText({ errorType, onRetry }: { errorType: string; onRetry(): void }): ReactElement {
  const retry = <Button onClick={onRetry}>{translate("Try again")}</Button>;
  switch (errorType) {
    case "no_backend":
      return <Notice>{noServerText()}</Notice>;
    case "ai_off":
      // Switching the feature on starts the loading by itself, so no second button is needed.
      return (
        <Notice action={<ReEnableAiFeatureButton size="medium" feature={AiFeature.VideoSummary} onEnabled={onRetry} />}>
          {translate("What is said in a video is read with AI, which is switched off.")}
        </Notice>
      );
    case "out_of_ai_credits":
      // The error is made only for its standard wording; nothing is thrown.
      return <Notice>{getStandardAiErrorMessage(makeAiCallError("out-of-ai-credits", ""))}</Notice>;
    case "no_spoken_content":
      return <Notice>{translate("Nobody speaks in this video, so there is nothing to read.")}</Notice>;
    case "captions_too_long":
      return <Notice>{translate("This video is too long to be read as a whole.")}</Notice>;
    case "transcript_not_found":
      return (
        <Notice action={retry}>{translate("This video has no subtitles. You can watch it and take notes.")}</Notice>
      );
    // Takes each type not named above, such as "transcript_fetch_failed". Being offline changes
    // the words only, as the button is there either way.
    default:
      return (
        <Notice action={retry}>
          {navigator.onLine
            ? translate("The transcript could not be loaded.")
            : translate("You are offline. The transcript needs a connection.")}
        </Notice>
      );
  }
}

const Notice = ({ action, children }: { action?: ReactNode; children: ReactNode }) => (
  <EmptyState title={translate("No transcript")} action={action}>
    {children}
  </EmptyState>
);

const addressOnYoutube = (videoId: string) => `https://www.youtube.com/watch?v=${videoId}`;

function Unplayable({ kind, videoId }: { kind: UnplayableKind; videoId: string }): ReactElement {
  // Typed by kind, so a new kind without a reason does not compile.
  const reasons: Record<UnplayableKind, string> = {
    video_unplayable_not_found: translate("It was removed, or is private."),
    video_unplayable_embed_restricted: translate("Its owner lets it be watched on YouTube only."),
    video_unplayable_unknown: translate("It cannot be played here."),
  };
  // Without a video id there is no address to open, and the button is left out.
  return (
    <EmptyState
      icon={VideoIcon}
      title={translate("Video Unplayable")}
      action={
        videoId && (
          <Button onClick={() => void ipcOpenExternal(addressOnYoutube(videoId))}>
            {translate("Watch on YouTube")}
          </Button>
        )
      }
    >
      {reasons[kind]}
    </EmptyState>
  );
}
