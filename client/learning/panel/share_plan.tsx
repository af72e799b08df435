import { type ReactElement, useEffect, useState } from "react";
import { captureException } from "#client/diagnostics/error_reporter.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { LearnPdfState } from "#client/records/learning_source.ts";
import { messageOf } from "#client/runtime/message_of.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { type ClassOfSource, coursesOfSources } from "../needs.ts";
import { changeLearnPdfUserState } from "../state/source_state.ts";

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

/** Plans on their way to a class. A panel that opens meanwhile sends them no second time. */
const onTheirWay = new Set<string>();

/** Sends the finished plan to the class that was promised it. When that fails, it asks again. */
export function PlanForClass({ source, state }: { source: ZibObject; state: LearnPdfState }): ReactElement | null {
  const classId = state.sharedLearningOutlineClassId ? undefined : state.pendingSharedLearningOutlineClassId;
  const [failure, setFailure] = useState<string>();
  const offered = useClassToAskAbout(source, state);
  useEffect(() => {
    const key = `${source._id}:${classId}`;
    if (!classId || onTheirWay.has(key)) return;
    onTheirWay.add(key);
    const share = async () => {
      const refusal = await coursesOfSources()
        .sharePlan?.(source, classId)
        .catch((error) => {
          captureException(error, { extra: { what: "PDF course share attachment failed" } });
          return messageOf(error);
        });
      await changeLearnPdfUserState(source._id, { pendingSharedLearningOutlineClassId: undefined });
      onTheirWay.delete(key);
      setFailure(refusal);
    };
    void share();
  }, [source, classId]);
  if (!failure || !offered) return null;
  return (
    <section className="mb-4 flex flex-col gap-2 rounded-md border p-4 text-ui">
      <p className="font-semibold">
        {translate("{{class}} does not have the study plan yet", { class: offered.name })}
      </p>
      <p role="alert" className="zq-clr-content-danger">
        {failure}
      </p>
      <ShareAnswers source={source} offered={offered} onAnswered={() => setFailure(undefined)} />
    </section>
  );
}
