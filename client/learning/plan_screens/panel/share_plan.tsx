import { type ReactElement, useEffect } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { LearnPdfState } from "#client/records/learning_source.ts";
import { translate } from "#client/runtime/translate.ts";
import { inBackground } from "#client/storage/documents/in_background.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { type ClassOfSource, coursesOfSources } from "../../needs.ts";
import { forgetRefusal, refusalOfPlan, sendPromisedPlan } from "../../plan/pipeline/promised_plan.ts";
import { changeLearnPdfUserState } from "../../plan/state/source_state.ts";

/** The class that could have the plan of the source too. Nothing when it has it, and when the user has answered. */
export function useClassToAskAbout(source: ZibObject, state: LearnPdfState | undefined): ClassOfSource | undefined {
  const found = useReactive(() => coursesOfSources().classOf?.(source), [source], "classOfSource");
  const isAnswered =
    state?.sharedLearningOutlineClassId ||
    state?.pendingSharedLearningOutlineClassId ||
    state?.declinedSharedLearningOutlinePrompt;
  return isAnswered ? undefined : found;
}

interface ShareAnswersProps {
  source: ZibObject;
  offered: ClassOfSource;
  onAnswered?(): void;
}

/** Before there is a plan. With a yes the class gets it as soon as it is there. */
export function ShareAnswers({ offered, onAnswered, source }: ShareAnswersProps): ReactElement {
  const answer = async (patch: Partial<LearnPdfState>) => {
    await changeLearnPdfUserState(source._id, patch);
    onAnswered?.();
  };
  return (
    <>
      <Button
        kind="primary"
        size="large"
        onClick={() => void answer({ pendingSharedLearningOutlineClassId: offered.classId })}
      >
        {translate("Share with {{class}}", { class: offered.name })}
      </Button>
      <Button size="large" onClick={() => void answer({ declinedSharedLearningOutlinePrompt: true })}>
        {translate("Not now")}
      </Button>
    </>
  );
}

/** Sends the finished plan to the class that was promised it, if that hasn't happened yet. When it fails, it asks again. */
export function PlanForClass({ source, state }: { source: ZibObject; state: LearnPdfState }): ReactElement | null {
  const promisedTo = state.pendingSharedLearningOutlineClassId;
  const offered = useClassToAskAbout(source, state);
  const refusal = useReactive(() => refusalOfPlan(source._id), [source._id], "refusalOfPlan");
  useEffect(() => {
    if (promisedTo) inBackground(sendPromisedPlan(source));
  }, [source, promisedTo]);
  if (!refusal || !offered) return null;
  return (
    <section className="mb-4 flex flex-col gap-2 rounded-md border p-4 text-ui">
      <p className="font-semibold">
        {translate("{{class}} does not have the study plan yet", { class: offered.name })}
      </p>
      <p role="alert" className="zq-clr-content-danger">
        {refusal}
      </p>
      <ShareAnswers source={source} offered={offered} onAnswered={() => forgetRefusal(source._id)} />
    </section>
  );
}
