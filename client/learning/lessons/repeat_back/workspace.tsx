/*
 * Runs the page on which a student explains a section. Typed and heard words go to a GuidedWalk,
 * which reads and changes the outline through callbacks, and the page draws the outline together
 * with the walk's state. The outline belongs to the parent, and a ref holds its newest form
 * between renders. The walk is made on the first render, prepared by an effect and disposed of on
 * unmount. Checking the outline and saving it as notes are separate actions, each with its own
 * loading state and its own way of showing errors.
 */
import { type ReactElement, type ReactNode, useEffect, useRef, useState } from "react";
import { createPortal } from "react-dom";
import { isAnyPrivate } from "#client/ai_calls/calls/may_use_ai.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { failures } from "#client/runtime/needs.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { AiFeature, enableAIFeatures, isAiTutorEnabled } from "#client/settings/ai_features.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { useAsyncAction } from "#client/ui/hooks/use_async.ts";
import { useLatestRef } from "#client/ui/hooks/use_latest_ref.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { QuizQuestionmarkIcon } from "#client/ui/icons/icons.ts";
import { ReplyView } from "#client/ui/markdown/reply_view.tsx";
import { plainTextOf } from "#client/ui/markdown/spoken_text.tsx";
import { GraduationCapMascot } from "#client/ui/mascot/graduation_cap_mascot.tsx";
import { Dialog } from "#client/ui/popups/dialog.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { usePlayer } from "../player/lesson_in_play.tsx";
import { getLessonErrorMessage } from "../run/lesson_errors.ts";
import type { LessonSource } from "../run/lesson_source.ts";
import { saveFeynmanNotes } from "./feynman_notes.ts";
import { type ExplainedPart, GuidedWalk, type WalkState } from "./guided_walk.ts";
import { type FeynmanOutline, isVisibleBullet, withAnswerShown } from "./outline.ts";
import { OutlineView } from "./outline_view.tsx";
import { AgentSectionTutor } from "./section_tutor.ts";
import { SpeechBar } from "./speech_bar.tsx";

/**
 * The walk is built once, from the first values of source, lessonKey, part and points. Later
 * values of these do not reach it, so another section needs a fresh mount, for example through
 * another React key.
 */
interface WorkspaceProps {
  title: string;
  source: LessonSource;
  lessonKey: string;
  /** Of the section, where it is not about all of it. */
  part?: ExplainedPart;
  points: readonly string[];
  /** Not to be asked for. */
  isSkipped?(point: string): boolean;
  /**
   * Owned by the parent. Each change leaves through onChange and has to come back here, because
   * every render takes this prop as the newest outline.
   */
  outline: FeynmanOutline;
  /** Resolves when it is written. */
  onChange(outline: FeynmanOutline): Promise<void>;
  /** Something was said. */
  onDone(): void;
  onGoOn(): void;
  /** Below the outline. */
  children?: ReactNode;
}

/** The student explains a section in their own words, and sees it become an outline that a backend checks. */
export function FeynmanOutlineWorkspace(props: WorkspaceProps): ReactElement {
  const { title, source, lessonKey, points, outline, onDone } = props;
  // Follows the setting while the page is open, so the button for checking comes and goes with it.
  // Whether there is a tutor is settled once, below.
  const canCheck = useReactive(() => enableAIFeatures(AiFeature.LearnPDF), [], "canCheckOutline");
  const [error, setError] = useState<string>();
  /** What the notes say, until something else is said. */
  const [saved, setSaved] = useState<string>();
  // The walk outlives the render that made it. Its callbacks go through this ref, or they would
  // keep calling the functions of the first render.
  const latestProps = useLatestRef(props);
  // What comes later builds on what is there by then.
  const latest = useRef(outline);
  latest.current = outline;
  const change = (next: (outline: FeynmanOutline) => FeynmanOutline) => {
    // Written at once and not only with the next render, so two changes in a row add up. If the
    // second started from the outline prop, it would undo the first.
    latest.current = next(latest.current);
    return latestProps.current.onChange(latest.current);
  };
  const player = usePlayer();
  const { title: sectionTitle, pageNumbers } = source.section;
  // Without a part of its own the workspace covers the whole section; a section without page
  // numbers gets an empty list.
  const [part] = useState(() => props.part ?? { title: sectionTitle, pages: pageNumbers ?? [] });
  const [walk] = useState(() => {
    // Needs both the setting and a source that is not private. Read without subscribing, since the
    // answer is used only while the walk is made; otherwise the walk runs with no tutor.
    const hasTutor = Tracker.nonreactive(() => isAiTutorEnabled()) && !isAnyPrivate([source.zib]);
    return new GuidedWalk({
      part,
      ...{ source, lessonKey, points, read: () => latest.current, change },
      // The prop is optional, and comparing with true turns a missing answer into false: without
      // it, no point is skipped.
      isSkipped: (point) => latestProps.current.isSkipped?.(point) === true,
      tutor: hasTutor ? new AgentSectionTutor(lessonKey, player?.conversation?.()) : undefined,
      onGoOn: () => latestProps.current.onGoOn(),
    });
  });
  // Stands before the effect that says the line, as effects run in their order. On mount prepare
  // has thus been called by then, though nobody waits for it to finish.
  useEffect(() => {
    void walk.prepare();
    return () => walk.dispose();
  }, [walk]);
  // Brings the walk's state into React. Its step marks the bullet being asked about and decides
  // whether there is a Next button; its line sets off the effect below.
  const state = useReactive(() => walk.state.get(), [walk], "guidedWalk");
  // biome-ignore lint/correctness/useExhaustiveDependencies: each line once
  useEffect(() => walk.sayLine(), [walk, state.line]);

  const check = useAsyncAction(async () => {
    setError(undefined);
    // The failure is caught here and becomes text under the outline, so the action itself ends
    // normally. The message of an earlier try is cleared before the new one starts.
    await walk.check().catch((failure) => setError(getLessonErrorMessage(failure)));
  });
  const keep = useAsyncAction(async () => {
    try {
      // Taken before the wait. If the student adds a bullet while the notes are being saved, this
      // text no longer equals the current nodes, and the button for saving comes back.
      const nodes = JSON.stringify(latest.current.nodes);
      const notes = await saveFeynmanNotes(source.zib, part.title, latest.current);
      // Adds only the reference to the notes, on top of the outline as it is by now. Spreading the
      // outline from before the wait would lose what was said meanwhile.
      change((before) => ({ ...before, notes }));
      // Lives in this component only. After a new mount the button for saving is shown again until
      // the next save, even if the outline already refers to notes.
      setSaved(nodes);
      toast.success(translate("Saved below the source"));
    } catch (failure) {
      failures().report(failure, "Feynman notes save failed");
      toast.error(translate("Your notes could not be saved: {{message}}", { message: messageOf(failure) }));
    }
  });
  const openNotes = async () => {
    const notes = await getZibCollection(source.zib.owner).findOneAsync(latest.current.notes?.zibId);
    // The notes may have been removed since they were saved; when the lookup finds none, the click
    // does nothing.
    await notes?.goToZib();
  };
  // Typed words come here directly. Heard ones come only if the walk does not take them for an
  // echo, so that a spoken line picked up by the microphone is not entered as the student's.
  const say = (text: string) => {
    onDone();
    void walk.say(text);
  };
  // Only visible bullets count. Until there is one, the hint is shown, saving is disabled and the
  // button for checking is left out.
  const hasSaid = outline.nodes.some(isVisibleBullet);
  return (
    <div className="flex flex-1 flex-col gap-5" data-test="Interactive Learn Repeat Back">
      <header className="mb-2 flex items-center gap-2">
        <h1 className="text-balance font-[650] text-2xl">{plainTextOf(title, true)}</h1>
        <FeynmanHelpButton />
        <span className="flex-1" />
        {outline.notes && saved === JSON.stringify(outline.nodes) ? (
          <Button kind="quiet" onClick={() => void openNotes()}>
            {part.title}
          </Button>
        ) : (
          <Button disabled={!hasSaid} isLoading={keep.isLoading} onClick={() => void keep.run()}>
            {translate("Save as notes")}
          </Button>
        )}
      </header>
      {!hasSaid && <p className="text-lg zq-clr-content-secondary">{translate("Explain it in your own words")}</p>}
      <OutlineView
        outline={outline}
        source={source}
        askedId={state.step}
        onLeaveOut={(id, isLeftOut) => walk.leaveOut(id, isLeftOut)}
        onAsk={(questionId) => walk.askQuestion(questionId)}
        onSayAgain={(bulletId) => walk.sayAgain(bulletId)}
        onAnswerShown={(bulletId) => void change((before) => withAnswerShown(before, bulletId))}
      />
      {error && <p className="text-(--danger) text-ui">{error}</p>}
      {hasSaid && canCheck && (
        <Button className="self-start" isLoading={check.isLoading} onClick={() => void check.run()}>
          {translate("Check it")}
        </Button>
      )}
      {!canCheck && (
        <p className="text-sm zq-clr-content-tertiary">{translate("Checking needs a server, and none is set up.")}</p>
      )}
      {props.children}
      <FeynmanTutorLine state={state} />
      <InWordsPlace onNext={state.step === undefined ? undefined : () => walk.goOn()}>
        <SpeechBar
          about={[source.zib]}
          typed={outline.typed}
          onTyped={(typed) => change((before) => ({ ...before, typed }))}
          onSay={say}
          onHeard={(text) => !walk.isEcho(text) && say(text)}
        />
      </InWordsPlace>
    </div>
  );
}

/** In a lesson the words stand in its bar, in the place of the tutor's. */
function InWordsPlace({ children, onNext }: { children: ReactElement; onNext?(): void }): ReactElement | null {
  // Has three cases: undefined means there is no such place and the words get a bar of their own,
  // null draws nothing for now, and an element receives them through a portal. The Next button
  // belongs to the own bar only, so onNext goes unused in the other cases.
  const place = usePlayer()?.wordsPlace;
  if (place !== undefined) return place && createPortal(children, place);
  return (
    <div className="sticky bottom-0 flex items-center gap-3 py-3 zq-clr-background-primary">
      {children}
      {onNext && <Button onClick={onNext}>{translate("Next")}</Button>}
    </div>
  );
}

/** Zibby says one thing at a time. Its answers to questions stand there too. */
function FeynmanTutorLine({ state: { line, answer, requests } }: { state: WalkState }): ReactElement {
  // An answer takes the place of the line for as long as it is set. The pose goes by a count of
  // requests, so the mascot keeps thinking until the last of several has ended.
  return (
    <div className="sticky bottom-4 mt-auto flex items-end gap-2 pt-8" data-test="Interactive Learn Tutor Line">
      <GraduationCapMascot pose={requests > 0 ? "thinking" : "your-turn"} size={40} decorative className="shrink-0" />
      <div
        aria-live="polite"
        className="max-h-60 max-w-[560px] overflow-y-auto rounded-lg rounded-bl-none border px-4 py-2 text-base shadow-10 zq-clr-background-elevated"
      >
        <ReplyView>{answer ?? line}</ReplyView>
      </div>
    </div>
  );
}

/**
 * The dialog is mounted only while it is open, and one label names both the icon button and the
 * dialog.
 */
function FeynmanHelpButton(): ReactElement {
  const [isOpen, setOpen] = useState(false);
  const label = translate("How to explain in your own words");
  return (
    <>
      <IconButton icon={QuizQuestionmarkIcon} label={label} onClick={() => setOpen(true)} />
      {isOpen && (
        <Dialog
          size="sm"
          title={label}
          onClose={() => setOpen(false)}
          footer={
            <Button kind="primary" onClick={() => setOpen(false)}>
              {translate("Let's do it")}
            </Button>
          }
        >
          <ol className="flex list-decimal flex-col gap-2 ps-5 text-base">
            <li>
              {translate("Say what you know, as if to a friend who has never heard of it. Order doesn't matter.")}
            </li>
            <li>{translate("Have it checked: you see what is right, what is not quite, and what is missing.")}</li>
            <li>{translate("Answer what Zibby asks, one thing at a time. You can ask back whenever you like.")}</li>
          </ol>
          <p className="mt-4 text-ui zq-clr-content-secondary">
            {translate(
              "What you can explain in plain words you have understood. Where you get stuck is what to read again.",
            )}
          </p>
        </Dialog>
      )}
    </>
  );
}
