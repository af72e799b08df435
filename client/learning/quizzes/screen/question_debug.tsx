import type { ReactElement } from "react";
import type { PracticeExamQuestion } from "#client/records/practice_exam.ts";
import { messageOf } from "#client/runtime/message_of.ts";
import { translate } from "#client/runtime/translate.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";
import type { TopicEntry } from "../../state/topic_tree.ts";

interface QuestionDebugProps {
  topics: readonly TopicEntry[];
  stored: PracticeExamQuestion;
}

/** For developers: to which topics a question belongs, and how it is stored. */
export function QuestionTopicDebugButton(props: QuestionDebugProps): ReactElement | null {
  const isForDevelopers = useReactive(() => UserDataStore.devToolsOpen.get() === true, [], "questionTopicDebug");
  if (!isForDevelopers) return null;
  const open = () =>
    setPopupContent(<QuestionTopicDebug {...props} />, { title: translate("Question Topic Debug"), size: "sm" });
  return (
    <Button kind="quiet" size="small" onClick={open}>
      {translate("Debug")}
    </Button>
  );
}

function QuestionTopicDebug({ stored, topics }: QuestionDebugProps): ReactElement {
  const copy = async () => {
    try {
      await navigator.clipboard.writeText(JSON.stringify(stored, null, 2));
      toast.success(translate("Copied raw JSON"));
    } catch (error) {
      console.error("Question diagnostics copy failed", error);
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
      <Button onClick={() => void copy()}>{translate("Copy raw JSON")}</Button>
    </div>
  );
}
