/*
 * Takes a student through an oral exam, from its set-up to its result, on one page. The stored
 * exam and the material of the sources are loaded first; then the address, the stored exam or the
 * set-up form begins an `OralExamRun`, which holds the state of the conversation. `examinerOf`
 * hands that run its AI calls, its voice and its storage. The components below read the run's
 * state reactively and pass on what the student types, says or presses. When the run is dropped or
 * the page goes away, an effect ends the run.
 */
import { type ReactElement, useEffect, useMemo, useRef, useState } from "react";
import type { AboutNotes } from "#client/ai_calls/calls/may_use_ai.ts";
import { getLearningContentReactive } from "#client/model/payloads/learning_content.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { translate } from "#client/runtime/translate.ts";
import { minutesAndSeconds } from "#client/runtime/values/clock_text.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { unwrittenWork } from "#client/runtime/window/unwritten_work.ts";
import { AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";
import { noServerText } from "#client/storage/backend/backend_request.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { getIndexedDBKeyValue, setIndexedDBKeyValue } from "#client/storage/local_store/device_key_value_store.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { EmptyState } from "#client/ui/controls/empty_state.tsx";
import { CenteredSpinner, Spinner } from "#client/ui/controls/spinner.tsx";
import { TextArea } from "#client/ui/controls/text_field.tsx";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { usePolling } from "#client/ui/hooks/use_polling.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { isSpeechToTextAvailable, useSpeechToTextAppend } from "#client/ui/hooks/use_speech_to_text.ts";
import { ClockIcon, ExamPadFilledIcon, RecordLectureIcon } from "#client/ui/icons/icons.ts";
import { learningPlace } from "../../needs.ts";
import { QuestionText } from "../questions/question_text.tsx";
import { examinerVoice } from "./needs.ts";
import {
  askOralExaminer,
  gradeOralExam,
  loadOralExamMaterial,
  mapOralExamQuestionsToBullets,
  type OralExamMaterial,
  writeOralExamPlan,
} from "./oral_exam_calls.ts";
import { openOralExamOptions } from "./oral_exam_options.tsx";
import { OralExamResult } from "./oral_exam_result.tsx";
import { type OralExaminer, OralExamRun, type StoredOralExam } from "./oral_exam_run.ts";
import { OralExamSetupStep } from "./oral_exam_setup.tsx";
import { fromQuery, type OralExamSetup, SECONDS_PER_QUESTION, toQuery } from "./oral_exam_tables.ts";
import { takeOralExamIntoTopics } from "./oral_exam_topics.ts";
import { OralExchange } from "./oral_exchange.tsx";

interface OralExamPageProps {
  knowledgeBaseId: string;
  sources: readonly string[];
  sectionId?: string;
  /**
   * The set-up as the address carries it. A `resume` of "1" opens the stored exam, whatever set-up
   * stands beside it.
   */
  setupParams: Readonly<Record<string, string>>;
}

/** An exam in a conversation: spoken where the computer can, else typed. */
export function OralExamPage({ knowledgeBaseId, sectionId, setupParams, sources }: OralExamPageProps): ReactElement {
  // One exam is kept for each knowledge base, list of sources and section, and a newer one is
  // written over it. The order of the sources counts: "a,b" and "b,a" are two different keys.
  // Without a section the key ends in a colon.
  const storedAs = `oralExam:${knowledgeBaseId}:${sources.join()}:${sectionId ?? ""}`;
  const [run, setRun] = useState<OralExamRun>();
  const [lastSetup, setLastSetup] = useState<OralExamSetup>();
  // Follows the content of the sources while no run is open, so that a change gives a new list and
  // `loaded` is worked out again. During a run this is just false, and changes to the sources are
  // no longer followed. Once the run is dropped the list comes back, which also reads the exam
  // just taken from the device.
  const contents = useReactive(
    () =>
      !run &&
      sources.map((id) => {
        const source = getZibCollection(currentKnowledgeBaseId()).findOneAsyncReactive(id);
        return source && getLearningContentReactive(source);
      }),
    [storedAs, run],
    "OralExamPage.contents",
  );
  // What is asked about may change until the exam begins, and an exam that has ended is the last one.
  const loaded = useAsync(async () => {
    // A failed read counts as no stored exam, so a new one can still be taken.
    const stored = await getIndexedDBKeyValue<StoredOralExam>(storedAs).catch(() => null);
    try {
      return { stored, material: await loadOralExamMaterial(sources) };
    } catch (error) {
      // Returned and not thrown, so that the page can show the text and still has `stored` beside
      // it.
      return { stored, error: messageOf(error) };
    }
  }, [storedAs, contents]);
  // Oral exams have no switch of their own here: they depend on the one for generating quiz
  // questions.
  const isOn = useReactive(() => enableAIFeatures(AiFeature.QuizQuestionGeneration), [], "OralExamPage");
  useEffect(() => {
    if (!run) return;
    // Registered for as long as the run is open, so that a draft that isn't stored yet can be
    // found and written. The clean-up has to take it out again, or a run that is over would stay
    // registered.
    const forgetWork = unwrittenWork.add({ has: run.hasUnwritten, write: () => run.store() });
    return () => {
      forgetWork();
      run.end();
    };
  }, [run]);

  // The one way into a run, for the form as well as for the address. With `stored` the run is
  // built from what was kept and goes on from there; without it a new exam is planned. Each run
  // gets its own examiner, so stopping the speech of one run doesn't touch another's. The set-up
  // is remembered because the form opens with it when the student comes back to change the exam.
  const begin = (material: OralExamMaterial, setup: OralExamSetup, stored?: StoredOralExam) => {
    const next = new OralExamRun(setup, examinerOf(setup, material, storedAs), stored);
    setRun(next);
    setLastSetup(setup);
    void (stored ? next.goOn() : next.start());
  };
  const given = useMemo(() => fromQuery(setupParams, sectionId), [setupParams, sectionId]);
  const { material, stored } = loaded ?? {};
  const isReady = !!material && isOn;
  // biome-ignore lint/correctness/useExhaustiveDependencies: what the address asks for happens once
  useEffect(() => {
    // `begin` needs the material, so nothing happens until that is loaded and the AI feature is
    // on. Since `isReady` is the only dependency, newer material or a newer stored exam doesn't
    // begin anything by itself.
    if (!isReady) return;
    // After a reload the address asks for the exam that it has begun already.
    const isBegun = given && stored && !stored.grade && addressOf(given) === addressOf(stored.setup);
    // `resume` comes first and opens even an exam that has its grade. Without it, a stored exam is
    // taken up only if it is ungraded and has the same set-up. The same address after a graded
    // exam therefore begins a new one.
    if (stored && (setupParams.resume === "1" || isBegun)) begin(material, stored.setup, stored);
    else if (given) begin(material, given);
  }, [isReady]);

  if (!loaded) return <CenteredSpinner />;
  if (!material || !isOn) {
    // If loading failed, its error is the reason. If the material is there, the AI feature must be
    // off, and the text about the server is shown.
    const reason = loaded.error ?? noServerText();
    return <EmptyState icon={ExamPadFilledIcon} title={reason} className="pt-24" />;
  }
  // Clearing the run is all that "again" takes: the effect above ends it, and the form is rendered
  // in its place.
  if (run) return <OpenOralExam run={run} material={material} onAgain={() => setRun(undefined)} />;
  return (
    <div className="h-full overflow-y-auto p-5 zq-clr-background-secondary">
      <div className="mx-auto my-3 max-w-[600px] overflow-clip rounded-lg border p-5 shadow-10 zq-clr-background-elevated">
        <OralExamSetupStep
          sections={material.sections}
          initialSetup={lastSetup ?? given}
          last={stored}
          onOpenLast={() => stored && begin(material, stored.setup, stored)}
          onStart={(setup) => begin(material, setup)}
        />
      </div>
    </div>
  );
}

/**
 * Set-ups are compared by the query they make, not as objects. What `toQuery` leaves out, such as
 * a focus of nothing but blanks, makes no difference.
 */
const addressOf = (setup: OralExamSetup): string => JSON.stringify(toQuery(setup));

/**
 * Ties the outside work of a run to one set-up, one material and one storage key. The run sees
 * nothing but this object, which is why the tests can give it an examiner with prepared replies.
 */
function examinerOf(setup: OralExamSetup, material: OralExamMaterial, storedAs: string): OralExaminer {
  // Shared by `say` and `stopSpeaking`. Each `say` replaces it, so stopping reaches the latest
  // speech, and before the first one it does nothing.
  let speech: ReturnType<ReturnType<typeof examinerVoice>["say"]> | undefined;
  return {
    plan: () => writeOralExamPlan(setup, material),
    turn: (request) => askOralExaminer(request, material),
    map: (questions) => mapOralExamQuestionsToBullets(setup, questions, material),
    grade: (questions) => gradeOralExam(setup, questions, material),
    takeIntoTopics: (questions, grade) => takeOralExamIntoTopics(material, questions, grade),
    say(text) {
      speech = examinerVoice().say(text, material.sources);
      // The run gets the promise of the end, since it stays in the stage "speaking" until this
      // resolves.
      return speech.ended;
    },
    stopSpeaking: () => speech?.stop(),
    store: (exam) => setIndexedDBKeyValue(storedAs, exam),
  };
}

interface OpenOralExamProps {
  run: OralExamRun;
  material: OralExamMaterial;
  onAgain(): void;
}

function OpenOralExam({ material, onAgain, run }: OpenOralExamProps): ReactElement {
  const state = useReactive(run.state, [run], "OpenOralExam");
  const { error, grade, index = 0, questions = [], setup, stage } = state;
  // Undefined until the exam is planned, as `questions` is empty until then. The checks for
  // `question` below rest on that.
  const question = questions[index];
  const end = useRef<HTMLDivElement>(null);
  // Read only as a dependency of the effect: each new exchange raises it, which scrolls to the end
  // again.
  const count = question?.exchanges.length;
  // biome-ignore lint/correctness/useExhaustiveDependencies: what was said last stays in view
  useEffect(() => {
    // Newer browsers answer a promise, which is no clean-up.
    void end.current?.scrollIntoView({ block: "nearest" });
  }, [count, stage]);

  // Checked before the errors, so an exam with a grade shows its result whatever else the state
  // holds.
  if (grade && setup) {
    // An exam on several sources leads back to the first of them, so the list must not be empty.
    const showSections = () => void learningPlace().backTo(material.sources[0]!._id);
    return <OralExamResult {...{ grade, setup, questions, onAgain }} onBackToSections={showSections} />;
  }
  // With no question yet there is no conversation to keep, so the error takes the whole page. A
  // later error is shown below the exchanges, where what was said stays readable.
  if (error && !question) {
    const buttons = (
      <>
        <Button kind="primary" onClick={() => run.retry()}>
          {translate("Try again")}
        </Button>
        <Button onClick={onAgain}>{translate("Change the exam")}</Button>
      </>
    );
    return <EmptyState icon={RecordLectureIcon} title={error} action={buttons} className="pt-24" />;
  }
  // The answer area at the bottom stays when a failed call leaves the stage at "answering", as a
  // failed hint does, because the student can still answer. If the check of an answer fails, the
  // stage stays "checking", the area goes and "Try again" leads on. It is also gone during grading
  // and once the question is done.
  return (
    <div className="flex h-full flex-col">
      <div className="min-h-0 flex-1 overflow-y-auto">
        <div className="mx-auto flex max-w-[720px] flex-col gap-5 px-4 py-10">
          {question && (
            <div className="flex items-center justify-between gap-4 text-ui zq-clr-content-secondary">
              <span className="min-w-0 flex-1 truncate">
                {translate("Question {{index, number}} of {{total, number}}", {
                  index: index + 1,
                  total: questions.length,
                })}
                {question.topic && ` · ${question.topic}`}
              </span>
              <Button size="small" kind="quiet" onClick={() => openOralExamOptions({ material, run })}>
                {translate("Topics")}
              </Button>
              <OralExamTimer run={run} />
            </div>
          )}
          {question?.stem && (
            <div className="rounded-md border px-4 py-3 text-base">
              <QuestionText>{question.stem}</QuestionText>
            </div>
          )}
          {question?.exchanges.map((exchange, n) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: they are only added
            <OralExchange key={n} exchange={exchange} />
          ))}
          {error ? (
            <div role="alert" className="flex items-center gap-3 text-ui">
              {error}
              <Button size="small" onClick={() => run.retry()}>
                {translate("Try again")}
              </Button>
            </div>
          ) : (
            (stage === "planning" || stage === "checking" || stage === "grading") && (
              <div role="status" className="flex items-center gap-2 text-ui zq-clr-content-secondary">
                <Spinner size={14} />
                {stage === "planning"
                  ? translate("Preparing your exam…")
                  : stage === "grading"
                    ? translate("Grading your exam...")
                    : translate("Thinking about your answer…")}
              </div>
            )
          )}
          {!question && (
            <div>
              <Button onClick={onAgain}>{translate("Change the exam")}</Button>
            </div>
          )}
          <div ref={end} />
        </div>
      </div>
      {question && !question.done && (!error || stage === "answering") && stage !== "grading" && (
        <AnswerArea run={run} about={material.sources} isLearning={setup?.mode === "learn"} />
      )}
    </div>
  );
}

/**
 * How long `AnswerArea` holds an answer back for words that are still unsure. The time starts over
 * whenever those words change.
 */
const LONGEST_WAIT_FOR_WORDS_MS = 1500;

interface AnswerAreaProps {
  run: OralExamRun;
  about: AboutNotes;
  isLearning: boolean;
}

function AnswerArea({ about, isLearning, run }: AnswerAreaProps): ReactElement {
  const { draft = "", isOnHold, stage } = useReactive(run.state, [run], "AnswerArea");
  const canAnswer = useReactive(() => run.canAnswer(), [run], "canAnswer");
  // It would write down what the examiner says.
  const canSpeak = canAnswer && stage === "answering";
  const [isListening, setListening] = useState(false);
  const [isEnding, setEnding] = useState(false);
  // True once an answer is handed in. Words recognised after that would otherwise land in the
  // draft of the next answer. As a ref it is seen by `hear` at once, without another render.
  const isGiven = useRef(false);
  const hear = (text: string) => {
    if (!isGiven.current) run.type(text);
  };
  const onError = () => setListening(false);
  // Recognised speech goes through `hear` into the same draft as typing. Listening also stops when
  // `canSpeak` turns false, even if the button is still pressed in.
  const { currentExtraText: unsure } = useSpeechToTextAppend(isListening && canSpeak, about, draft, hear, { onError });
  // The last words are made out only after the microphone is off.
  useEffect(() => {
    // Answering takes two steps: `answer` switches the microphone off and sets `isEnding`, then
    // this effect hands the draft in. With no unsure words, as after typing, that happens at once.
    // Otherwise it happens when they have cleared, or after 1500 ms without a change to them. The
    // clean-up clears the old timer, so one press doesn't answer twice.
    if (!isEnding) return;
    const give = () => {
      // Set before `run.answer()`, so that words arriving during the call are already dropped.
      isGiven.current = true;
      setEnding(false);
      void run.answer();
    };
    if (!unsure) return give();
    const timer = setTimeout(give, LONGEST_WAIT_FOR_WORDS_MS);
    return () => clearTimeout(timer);
  }, [isEnding, unsure, run]);
  const area = useRef<HTMLDivElement>(null);
  // The ref is on the wrapper, so the field is looked up inside it. Focus goes back there after a
  // button was pressed, and the student can type on without a click.
  const goOnTyping = () => area.current?.querySelector("textarea")?.focus();
  const answer = () => {
    goOnTyping();
    setListening(false);
    setEnding(true);
  };
  // Help belongs to learning mode. It can be asked for while the examiner is still speaking, but
  // not on hold or while an answer is being checked.
  const canAskForHelp = isLearning && !isOnHold && (stage === "answering" || stage === "speaking");
  // Makes the click handler for one kind of help.
  const askForHelp = (kind: Parameters<typeof run.help>[0]) => () => {
    goOnTyping();
    void run.help(kind);
  };
  return (
    <div ref={area} className="border-t zq-clr-background-primary">
      <div className="mx-auto flex max-w-[720px] flex-col gap-2 px-4 py-4">
        <TextArea
          autoFocus
          aria-label={translate("Your answer")}
          placeholder={isOnHold ? translate("On hold") : translate("Type your answer here...")}
          value={draft}
          disabled={isOnHold}
          onChange={(text) => run.type(text)}
          onKeyDown={(event) => {
            // Enter alone stays a line break. With Ctrl or Command the key is taken even when no
            // answer is possible, so that it never adds a line by accident.
            if (event.key !== "Enter" || !(event.ctrlKey || event.metaKey)) return;
            event.preventDefault();
            if (canAnswer) answer();
          }}
        />
        <div className="flex flex-wrap items-center gap-2">
          {isSpeechToTextAvailable() && (
            <Button
              startEnhancer={RecordLectureIcon}
              aria-pressed={isListening}
              disabled={!canSpeak}
              onClick={() => {
                // The last answer may have closed `hear`; without this, the newly spoken words
                // would be dropped.
                isGiven.current = false;
                setListening(!isListening);
              }}
            >
              {isListening ? translate("Stop listening") : translate("Speak")}
            </Button>
          )}
          {isLearning && (
            <>
              <Button disabled={!canAskForHelp} onClick={askForHelp("hint")}>
                {translate("Give me a hint")}
              </Button>
              <Button disabled={!canAskForHelp} onClick={askForHelp("explain")}>
                {translate("Explain it")}
              </Button>
            </>
          )}
          <Button kind="quiet" onClick={() => run.hold(!isOnHold)}>
            {isOnHold ? translate("Go on") : translate("Hold")}
          </Button>
          <Button
            kind="primary"
            className="ms-auto"
            shortcut="Mod+Enter"
            disabled={!canAnswer || isEnding || !draft.trim()}
            onClick={answer}
          >
            {translate("Answer")}
          </Button>
        </div>
      </div>
    </div>
  );
}

function OralExamTimer({ run }: { run: OralExamRun }): ReactElement {
  // Asks the run once a second and cuts to whole seconds: 6999 ms shows as 6. Until there is a
  // first reading, it shows 0.
  const seconds = usePolling(() => Math.max(0, Math.floor(run.elapsedMs() / 1000)), 1000) ?? 0;
  // Late from the suggested time on, and that changes nothing but the colour. The bar shows the
  // share of that time: half of it gives 50%, and double would give 200% but is held at 100%.
  const isLate = seconds >= SECONDS_PER_QUESTION;
  const tooltip = translate("Suggested time per question: {{minutes, number}} min", {
    minutes: Math.round(SECONDS_PER_QUESTION / 60),
  });
  return (
    <span title={tooltip} className={`flex flex-col gap-1 ${isLate ? "zq-clr-content-warning" : ""}`}>
      <span className="flex items-center gap-1.5 tabular-nums">
        <ClockIcon size={14} />
        {minutesAndSeconds(seconds)}
      </span>
      <span aria-hidden className="h-0.5 overflow-hidden rounded-full bg-(--border)">
        <span
          className="block h-full bg-current"
          style={{ width: `${Math.min(100, (100 * seconds) / SECONDS_PER_QUESTION)}%` }}
        />
      </span>
    </span>
  );
}
