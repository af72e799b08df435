/*
 * Decides what stands beside a source while it is learnt. `PanelOfSource` reads all it needs in
 * one reactive function and then goes down a row of early returns: the section being read, the
 * plan, a protected page, a run, a plan still loading, and last the gates before a plan can begin.
 * Their order is the logic: a plan that exists is shown even when AI is off or the source is
 * private. From the last gates the way leads through the questions of familiarity and sharing to
 * `startStudyPlan`.
 */
import { type ReactElement, type ReactNode, useEffect, useState } from "react";
import { getLearningContentReactive } from "#client/model/payloads/learning_content.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { translate } from "#client/runtime/translate.ts";
import { AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { ReEnableAiFeatureButton } from "#client/ui/controls/ai_feature_notice.tsx";
import { Button } from "#client/ui/controls/button.tsx";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { ReplyView } from "#client/ui/markdown/reply_view.tsx";
import { InteractiveLearnDesktopReadingAnimation } from "#client/ui/mascot/reading_mascot.tsx";
import { backendBaseUrl } from "#libs/shared/env.ts";
import { learningPlace, sourceReading } from "../../needs.ts";
import { privatePdfRefusal } from "../../plan/pipeline/failure_words.ts";
import { noticeOtherWindow, type PlanRunState, planRunOf, startStudyPlan } from "../../plan/pipeline/plan_runs.ts";
import { nameOfSourceKind } from "../../plan/source_text/source_text.ts";
import {
  getLearnPdfSectionsInDocumentOrder,
  learnPdfPageSetContentFamiliarity,
  mergeLearnPdfState,
} from "../../plan/state/source_state.ts";
import { GuidedReading, sectionBeingRead } from "../../reading/guided_reading.tsx";
import { SectionActions } from "../../reading/section_actions.ts";
import { PlanView } from "./plan_view.tsx";
import { RunStatus } from "./run_status.tsx";
import { ShareAnswers, useClassToAskAbout } from "./share_plan.tsx";

/** Beside a source: the way to learn it. */
export function LearnPdfPanel(): ReactElement | null {
  const source = useReactive(() => learningPlace().currentSource(), [], "learningSource");
  // The key gives each source a panel of its own, so that local state such as `isAskingToShare`
  // doesn't pass from one source to the next.
  return source ? <PanelOfSource key={source._id} source={source} /> : null;
}

export function PanelOfSource({ source }: { source: ZibObject }): ReactElement {
  // Read together, so a change in one of these facts gives a fresh set of them all. Where
  // `reactOnUpdates` returns nothing, the source itself is used.
  const { run, state, content, isPrivate, isAiOn, readId, protection } = useReactive(
    () => ({
      protection: sourceReading().reasonOfProtectedPage?.(source._id),
      readId: sectionBeingRead(source._id),
      run: planRunOf(source._id),
      state: mergeLearnPdfState(source._id, source.reactOnUpdates() ?? source),
      content: getLearningContentReactive(source),
      isPrivate: source.getHasAncestorWithPrivatePowerup(),
      isAiOn: enableAIFeatures(AiFeature.LearnPDF),
    }),
    [source],
    "learnPdfPanel",
  );
  // `void` keeps the result from being returned, since React takes what an effect returns for its
  // cleanup.
  useEffect(() => void noticeOtherWindow(source._id), [source._id]);

  const classToAsk = useClassToAskAbout(source, state);
  const [isAskingToShare, setAskingToShare] = useState(false);

  // Handed down to the plan and the reading view, which both still show without it.
  const canUseAi = isAiOn && !isPrivate;
  const isPlanned = run !== undefined;
  // Depends on `isPlanned` and not on `run`, so the steps of a run don't set it off again. It does
  // fire once more when a run goes away.
  useEffect(() => {
    // A plan begins with it.
    if (canUseAi && !isPlanned && source.hasPowerup(BuiltInPowerupCode.UploadedFile)) void classify(source);
  }, [source, canUseAi, isPlanned]);
  // The hooks of this component all stand above this line. The returns below depend on data, and
  // React needs the same hooks in the same order at each render.
  const sections = getLearnPdfSectionsInDocumentOrder(state, content.sections);
  // An id that isn't among the sections finds nothing, and the panel goes on to the plan instead.
  const beingRead = sections.find(({ sectionId }) => sectionId === readId);
  if (beingRead) {
    return (
      <GuidedReading
        key={readId}
        source={source}
        section={beingRead}
        canUseAi={canUseAi}
        onPractise={new SectionActions(source, beingRead).practise}
      />
    );
  }
  if (sections.length > 0)
    return <PlanView {...{ source, state: state!, sections, exams: content.exams, canUseAi, run }} />;
  if (protection) return <Gate title={translate("We can't read this page")} text={protection} />;
  // A failed run comes here too. It gets no animation, but `RunStatus` still shows.
  if (run) {
    return (
      <Gate>
        {run.type !== "error" && (
          <span className="mb-2 self-center">
            <InteractiveLearnDesktopReadingAnimation />
          </span>
        )}
        <RunStatus source={source} run={run} />
        {source.hasPowerup(BuiltInPowerupCode.UploadedFile) && isTextRead(run) && <ContentsOfPdf pdf={source} />}
      </Gate>
    );
  }
  // Its sections are on their way from the disk.
  if (state && state.sectionOrder.length > 0) return <CenteredSpinner />;
  // Reached only with no sections, no run and none listed in the state. Privacy is asked before
  // AI, so a private source gets its refusal whether AI is on or off.
  if (isPrivate) return <Gate title={privatePdfRefusal()} />;
  if (!isAiOn) return <GateWithoutAi />;
  // Needs both: the press that set the flag and a class to offer. If the class goes away
  // meanwhile, the panel falls through to the gates below.
  if (isAskingToShare && classToAsk) {
    return (
      <Gate
        title={translate("Share the study plan with your class?")}
        text={translate("Others in {{class}} can then learn by it too. The file itself stays with you.", {
          class: classToAsk.name,
        })}
      >
        <ShareAnswers source={source} offered={classToAsk} onAnswered={() => void startStudyPlan(source)} />
      </Gate>
    );
  }
  // With a class to ask, this starts nothing yet. It only brings up the gate above, and the answer
  // given there starts the plan.
  const begin = async () => {
    if (classToAsk) setAskingToShare(true);
    else await startStudyPlan(source);
  };
  if (!state?.contentFamiliarity) return <FamiliarityQuestion source={source} onAnswered={begin} />;
  return (
    <Gate
      title={translate("Master Your {{sourceType}} for Exam Day", {
        sourceType: nameOfSourceKind(source),
      })}
      text={[
        translate("Walk into your exam 100% prepared."),
        translate("Kessaro divides it into sections, with summaries, flashcards and quizzes."),
      ].join(" ")}
    >
      <Button kind="primary" size="large" onClick={() => void begin()}>
        {translate("Generate Study Plan")}
      </Button>
    </Gate>
  );
}

/**
 * A failed classification is logged and goes no further, as nobody pressed anything to get it.
 */
async function classify(pdf: ZibObject): Promise<void> {
  const { classifyLearnSourceOnOpen } = await import("../../plan/pipeline/source_profile.ts");
  await classifyLearnSourceOnOpen(pdf).catch((error) => console.warn("A PDF could not be classified", pdf._id, error));
}

/**
 * Names the states in which the text can't be counted on; any other counts as read. A new state
 * that comes before the text has to be added here, or `ContentsOfPdf` would ask too early.
 */
const isTextRead = ({ type }: PlanRunState) =>
  !["loading", "extracting_text", "elsewhere", "regenerating", "error"].includes(type);

/** A plan takes minutes. What it will be about can be said after some seconds. */
function ContentsOfPdf({ pdf }: { pdf: ZibObject }): ReactElement | null {
  const [text, setText] = useState("");
  // Runs once for each PDF, and the cleanup below aborts the request when the PDF changes or the
  // run's gate goes away.
  useEffect(() => {
    const asking = new AbortController();
    const ask = async () => {
      const { describeLearnPdfContents } = await import("../../plan/pipeline/describe_contents.ts");
      const described = await describeLearnPdfContents(pdf, asking.signal);
      // The answer may still arrive after the abort. Without this check the text of one PDF could
      // show up under another.
      if (!asking.signal.aborted) setText(described);
    };
    // Nobody has asked for it.
    ask().catch(() => {});
    return () => asking.abort();
  }, [pdf]);
  if (!text) return null;
  return (
    <p className="text-balance text-ui">
      <ReplyView inline>{text}</ReplyView>
    </p>
  );
}

interface GateProps {
  title?: string;
  text?: string;
  children?: ReactNode;
}

/** One thing at a time, in the middle. */
function Gate({ title, text, children }: GateProps): ReactElement {
  return (
    <div className="mx-auto flex h-full max-w-[340px] flex-col items-stretch justify-center gap-2 px-6 text-center">
      {title && <h2 className="text-balance font-semibold text-base">{title}</h2>}
      {text && <p className="mb-3 text-balance text-ui zq-clr-content-secondary">{text}</p>}
      {children}
    </div>
  );
}

/**
 * The button to switch AI on is offered only where a backend URL is set. Without one there is just
 * the sentence.
 */
const GateWithoutAi = () =>
  backendBaseUrl ? (
    <Gate title={translate("Study plans are written by AI, which is switched off.")}>
      <ReEnableAiFeatureButton feature={AiFeature.LearnPDF} size="medium" />
    </Gate>
  ) : (
    <Gate title={translate("Study plans are written by a server.")} />
  );

function FamiliarityQuestion(props: { source: ZibObject; onAnswered(): Promise<void> }): ReactElement {
  const { onAnswered, source } = props;
  // `level` is what gets stored and `label` is only shown, so a label can be reworded freely while
  // a level can't.
  const levels = [
    { level: "not_learned", label: translate("It is new to me") },
    { level: "know_some", label: translate("I know some of it") },
    { level: "know_well", label: translate("I know it well") },
  ];
  // The answer is saved before `onAnswered` runs, because that may start the plan at once. If
  // saving fails, `onAnswered` isn't called. The usage record isn't waited for.
  const choose = async (level: string) => {
    void recordUsage("LearnPDFPageClickedGenerateMaterials");
    await learnPdfPageSetContentFamiliarity(source._id, level);
    await onAnswered();
  };
  return (
    <Gate
      title={translate("How well do you know this already?")}
      text={translate("Kessaro then divides it into sections, with summaries, flashcards and quizzes.")}
    >
      {levels.map(({ level, label }) => (
        <Button key={level} size="large" onClick={() => void choose(level)}>
          {label}
        </Button>
      ))}
    </Gate>
  );
}
