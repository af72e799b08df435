/*
 * Shows developers what is stored about a question. A button, drawn only while the developer tools
 * are on, opens a popup with the topics, the record of checks if there is one, and a way to copy
 * the stored question as JSON. The popup only reads what it is given and changes nothing in the
 * exam.
 */
import type { ReactElement } from "react";
import type { PracticeExamQuestion, QuestionCheckRecord } from "#client/records/practice_exam.ts";
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";
import type { TopicEntry } from "../../plan/state/topic_tree.ts";

interface QuestionDebugProps {
  topics: readonly TopicEntry[];
  stored: PracticeExamQuestion;
}

/** For developers: to which topics a question belongs, and how it is stored. */
export function QuestionTopicDebugButton(props: QuestionDebugProps): ReactElement | null {
  // Compared with true, so a setting that was never stored counts as off. The hook stands before
  // the early return because React needs the same hooks at each drawing.
  const isForDevelopers = useReactive(() => UserDataStore.devToolsOpen.get() === true, [], "questionTopicDebug");
  if (!isForDevelopers) return null;
  // The popup's content is made at the press with the props of that moment, so it shows the
  // question as it was then, even if an answer is given later.
  const open = () =>
    setPopupContent(<QuestionTopicDebug {...props} />, { title: translate("Question Topic Debug"), size: "sm" });
  return (
    <Button kind="quiet" size="small" onClick={open}>
      {translate("Debug")}
    </Button>
  );
}

function QuestionTopicDebug({ stored, topics }: QuestionDebugProps): ReactElement {
  // Building the JSON and reaching the clipboard both happen inside the try, so a browser that
  // refuses access leads to the error toast and not to an unhandled rejection.
  const copy = async () => {
    try {
      // Indented by two spaces to be readable. Fields that are undefined are dropped by
      // JSON.stringify.
      await navigator.clipboard.writeText(JSON.stringify(stored, null, 2));
      toast.success(translate("Copied raw JSON"));
    } catch (error) {
      console.error("Question diagnostics copy failed", error);
      // The "||" also catches an empty message, for which the general text is shown.
      toast.error(messageOf(error) || translate("Failed to copy"));
    }
  };
  return (
    <div className="flex flex-col items-start gap-3 text-ui">
      {topics.length === 0 && translate("No associated topic")}
      {topics.map(({ path, topic }) => (
        <p key={path}>
          {path} <strong className="font-semibold">{topic.title}</strong>
        </p>
      ))}
      {stored.developmentDebugMetadata && <QuizChecks record={stored.developmentDebugMetadata} />}
      <Button onClick={() => void copy()}>{translate("Copy raw JSON")}</Button>
    </div>
  );
}

/**
 * The text stands in a pre that wraps, so its line breaks are kept and long lines stay within the
 * popup.
 */
const LabelledText = ({ label, text }: { label: string; text: string }) => (
  <>
    <p>{label}</p>
    <pre className="overflow-x-auto whitespace-pre-wrap text-sm zq-clr-content-secondary">{text}</pre>
  </>
);

function QuizChecks({ record }: { record: QuestionCheckRecord }): ReactElement {
  // The traces are shown in their stored order. Reasoning that is missing or only blanks gets no
  // label, while the output is printed even when it is empty.
  const { didRunAddContextPrompt, finalClassification, promptTraces } = record;
  const didAddContext = didRunAddContextPrompt ? translate("Yes") : translate("No");
  return (
    <section className="flex w-full flex-col gap-2 rounded-md border p-3">
      <h3 className="font-semibold">{translate("Quiz Checks")}</h3>
      <p>{translate("Final classification: {{classification}}", { classification: finalClassification })}</p>
      <p>{translate("Added context: {{didAddContext}}", { didAddContext })}</p>
      {promptTraces.map(({ classification, output, promptName, reasoning = "" }, n) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a check may run twice
        <div key={n}>
          <strong className="font-semibold">{promptName}</strong>
          {classification && <p>{translate("Classification: {{classification}}", { classification })}</p>}
          {reasoning.trim() && <LabelledText label={translate("Reasoning")} text={reasoning} />}
          <LabelledText label={translate("Output")} text={output} />
        </div>
      ))}
    </section>
  );
}
