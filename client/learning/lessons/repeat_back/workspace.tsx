import { type ReactElement, useEffect, useRef, useState } from "react";
import { sourceReading } from "#client/learning/needs.ts";
import { currentTimeMs } from "#client/runtime/app_clock.ts";
import { messageOf } from "#client/runtime/message_of.ts";
import { failures } from "#client/runtime/needs.ts";
import { translate } from "#client/runtime/translate.ts";
import { AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { TextArea } from "#client/ui/controls/text_field.tsx";
import { useAsyncAction } from "#client/ui/hooks/use_async.ts";
import { useLatestRef } from "#client/ui/hooks/use_latest_ref.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { isSpeechToTextAvailable, useSpeechToText } from "#client/ui/hooks/use_speech_to_text.ts";
import { CheckIcon, CloseIcon, QuizQuestionmarkIcon, RecordLectureIcon, StopIcon } from "#client/ui/icons/icons.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { getLessonErrorMessage } from "../run/lesson_errors.ts";
import type { LessonSource } from "../run/lesson_source.ts";
import { saveFeynmanNotes } from "./feynman_notes.ts";
import {
  type FeynmanOutline,
  isVisibleBullet,
  type OutlineBullet,
  type OutlineQuestion,
  retryAlmostBullet,
  splitHighlightRuns,
} from "./outline.ts";
import { checkOutline, prepareWorkspace, takeUtterance, type WorkspaceParts } from "./workspace_actions.ts";

interface WorkspaceProps {
  source: LessonSource;
  lessonKey: string;
  points: readonly string[];
  outline: FeynmanOutline;
  onChange(outline: FeynmanOutline): void;
  /** Something was said, or it was checked. */
  onDone(): void;
  onGoOn(): void;
}

/** The student explains a section in their own words, and sees it become an outline that a backend checks. */
export function FeynmanOutlineWorkspace(props: WorkspaceProps): ReactElement {
  const { source, outline, onChange, onDone, onGoOn } = props;
  const [typed, setTyped] = useState("");
  const [error, setError] = useState<string>();
  const canCheck = useReactive(() => enableAIFeatures(AiFeature.LearnPDF), [], "canCheckOutline");
  // What comes later builds on what is there by then.
  const latest = useRef(outline);
  latest.current = outline;
  const save = useLatestRef(onChange);
  const [view] = useState(() => new AbortController());
  const change: WorkspaceParts["change"] = (next) => {
    latest.current = next(latest.current);
    save.current(latest.current);
  };
  const { lessonKey, points } = props;
  const parts: WorkspaceParts = { source, lessonKey, points, read: () => latest.current, change, signal: view.signal };
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each section
  useEffect(() => {
    void prepareWorkspace(parts);
    return () => view.abort();
  }, []);

  const say = async (text: string) => {
    if (!text.trim()) return;
    setTyped("");
    if ((await takeUtterance(parts, text.trim())) === "goOn") onGoOn();
    else onDone();
  };
  const check = useAsyncAction(async () => {
    setError(undefined);
    await checkOutline(parts).catch((failure) => setError(getLessonErrorMessage(failure)));
  });
  const keep = useAsyncAction(async () => {
    try {
      const notes = await saveFeynmanNotes(source.zib, source.section.title, latest.current);
      change((before) => ({ ...before, notes }));
      toast.success(translate("Saved below the source"));
    } catch (failure) {
      failures().report(failure, "Feynman notes save failed");
      toast.error(translate("Your notes could not be saved: {{message}}", { message: messageOf(failure) }));
    }
  });
  const { topics = [] } = outline.preparation ?? {};
  const hasSaid = outline.nodes.some(isVisibleBullet);
  const sections = [
    ...topics.map(({ title }, i) => ({ topic: i + 1, title })),
    { topic: 0, title: translate("Other") },
  ];
  return (
    <div className="flex flex-col gap-5" data-test="Interactive Learn Repeat Back">
      {!hasSaid && <p className="text-lg zq-clr-content-secondary">{translate("Explain it in your own words")}</p>}
      {sections.map(({ topic, title }) => (
        <Topic key={topic} topic={topic} title={title} outline={outline} source={source} change={change} />
      ))}
      {error && <p className="text-(--danger) text-ui">{error}</p>}
      <form
        className="flex flex-col gap-2"
        onSubmit={(event) => {
          event.preventDefault();
          void say(typed);
        }}
      >
        <TextArea
          rows={3}
          aria-label={translate("Your explanation")}
          placeholder={translate("Say it as you would to a friend. Enter sends it.")}
          value={typed}
          onChange={setTyped}
          onKeyDown={(event) => {
            if (event.key !== "Enter" || event.shiftKey || event.nativeEvent.isComposing) return;
            event.preventDefault();
            void say(typed);
          }}
        />
        <div className="flex flex-wrap gap-2">
          {isSpeechToTextAvailable() && <Microphone onSaid={(text) => void say(text)} onHeard={setTyped} />}
          {canCheck && (
            <Button disabled={!hasSaid} isLoading={check.isLoading} onClick={() => void check.run()}>
              {translate("Check it")}
            </Button>
          )}
          <Button kind="quiet" disabled={!hasSaid} isLoading={keep.isLoading} onClick={() => void keep.run()}>
            {translate("Save as notes")}
          </Button>
        </div>
      </form>
      {!canCheck && (
        <p className="text-sm zq-clr-content-tertiary">{translate("Checking needs a server, and none is set up.")}</p>
      )}
    </div>
  );
}

function Microphone({ onSaid, onHeard }: { onSaid(text: string): void; onHeard(text: string): void }): ReactElement {
  const [isListening, setListening] = useState(false);
  useSpeechToText(isListening, {
    onResults(interim, final) {
      onHeard(interim);
      if (final) onSaid(final);
    },
    onError: () => setListening(false),
    onNoSpeech: () => setListening(false),
  });
  return (
    <Button startEnhancer={isListening ? StopIcon : RecordLectureIcon} onClick={() => setListening(!isListening)}>
      {isListening ? translate("Stop") : translate("Speak")}
    </Button>
  );
}

interface TopicProps extends Pick<WorkspaceProps, "outline" | "source"> {
  topic: number;
  title: string;
  change: WorkspaceParts["change"];
}

function Topic({ topic, title, outline, source, change }: TopicProps): ReactElement | null {
  const bullets = outline.nodes.filter(isVisibleBullet).filter((node) => node.topic === topic);
  const questions = outline.nodes.filter(
    (node): node is OutlineQuestion => node.kind === "question" && node.topic === topic && !node.answered,
  );
  if (topic === 0 && bullets.length === 0) return null;
  const skip = ({ id }: OutlineBullet) => {
    const setHidden = (hidden: boolean) =>
      change((before) => ({
        ...before,
        nodes: before.nodes.map((node) => (node.id === id ? { ...node, hidden } : node)),
      }));
    setHidden(true);
    const action = { label: translate("Undo"), run: () => setHidden(false) };
    toast.info(translate("Point skipped"), { autoClose: 6000, action });
  };
  return (
    <section>
      <h3 className={`mb-1 font-semibold text-base ${bullets.length === 0 ? "zq-clr-content-tertiary" : ""}`}>
        {title}
      </h3>
      <ul className="flex flex-col gap-1.5">
        {bullets.map((bullet) => (
          <li key={bullet.id} className={`flex gap-3 text-base ${bullet.parent?.startsWith("b") ? "ms-6" : ""}`}>
            <FeynmanBulletMark bullet={bullet} />
            <div className="min-w-0 flex-1">
              <FeynmanBulletExplanation bullet={bullet} source={source} />
            </div>
            {bullet.mark === "almost" && !bullet.retry && (
              <Button
                kind="quiet"
                size="small"
                onClick={() => change((before) => retryAlmostBullet(before, bullet.id, currentTimeMs()))}
              >
                {translate("Say it again")}
              </Button>
            )}
            <IconButton icon={CloseIcon} size="small" label={translate("Skip")} onClick={() => skip(bullet)} />
          </li>
        ))}
        {questions.map(({ id, text, hint }) => (
          <li key={id} className="flex gap-3 rounded-md px-3 py-2 text-base zq-clr-background-accent">
            <QuizQuestionmarkIcon size={18} className="mt-1 shrink-0 zq-clr-content-accent" />
            <span title={hint}>{text}</span>
          </li>
        ))}
      </ul>
    </section>
  );
}

function FeynmanBulletMark({ bullet: { mark, revised } }: { bullet: OutlineBullet }): ReactElement {
  if (!mark) {
    return (
      <span
        className={`mt-2.5 size-1.5 shrink-0 rounded-full ${revised ? "bg-(--warning)" : "bg-(--border-control)"}`}
      />
    );
  }
  const { label, Icon, colour } = {
    right: { label: translate("Right"), Icon: CheckIcon, colour: "text-(--success)" },
    almost: { label: translate("Almost"), Icon: CheckIcon, colour: "text-(--warning)" },
    wrong: { label: translate("Not right"), Icon: CloseIcon, colour: "text-(--danger)" },
  }[mark];
  return (
    <span role="img" aria-label={label} className={`mt-1 shrink-0 ${colour}`}>
      <Icon size={16} />
    </span>
  );
}

/** What was said, and where it differs, what the source says. */
function FeynmanBulletExplanation({ bullet, source }: { bullet: OutlineBullet; source: LessonSource }): ReactElement {
  const { text, fix, explanation, page, wrongParts, rightParts, mark, revised } = bullet;
  if (!mark || mark === "right") return <span>{text}</span>;
  const said = splitHighlightRuns(text, wrongParts);
  const meant = splitHighlightRuns(fix ?? "", rightParts);
  const show = (runs: typeof said, colour: string) =>
    runs.map((run, i) => (
      // biome-ignore lint/suspicious/noArrayIndexKey: pieces of one text
      <span key={i} className={run.isMarked ? `rounded-xs ${colour}` : ""}>
        {run.text}
      </span>
    ));
  return (
    <div>
      <p className="text-sm zq-clr-content-tertiary">{translate("You said")}</p>
      <p>{show(said, "bg-(--danger-soft)")}</p>
      {fix && (
        <>
          <p className="mt-1 text-sm zq-clr-content-tertiary">{translate("The lecture")}</p>
          <p>{show(meant, "bg-(--success-soft)")}</p>
        </>
      )}
      {explanation && !revised && <p className="text-ui zq-clr-content-secondary">{explanation}</p>}
      {page && (
        <Button
          size="small"
          aria-label={translate("Open page {{page, number}}", { page })}
          onClick={() => void sourceReading().openAtPage(source.zib, page)}
        >
          {translate("p. {{page, number}}", { page })}
        </Button>
      )}
    </div>
  );
}
