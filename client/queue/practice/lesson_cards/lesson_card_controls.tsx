/*
 * Draws the buttons below a lesson's card with which the user turns its questions off or marks one
 * as not useful. The questions of the same slide are read reactively and decide whether anything
 * is shown; the clicks hand them to the lesson card actions, which change the cards and the queue.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { SkipIcon, ThumbsDownIcon } from "#client/ui/icons/icons.ts";
import { Menu } from "#client/ui/popups/menu.tsx";
import type { SpacedRepetitionBase } from "../card/spaced_repetition_base.ts";
import type { QueueController } from "../controller/queue_controller.ts";
import { lessonQuestionsAround, markLessonQuestionNotUseful, turnOffLessonQuestions } from "./lesson_card_actions.ts";

interface LessonCardControlsProps {
  card: SpacedRepetitionBase;
  queue: QueueController;
}

/** Nobody has chosen the cards of a lesson one by one: what is not needed can go where it is first asked. */
export function LessonCardControls({ card: { item }, queue }: LessonCardControlsProps): ReactElement | null {
  // Turning off is offered only while the card is new; later just the thumbs-down button remains.
  const { questions, isFirstTime } = useReactive(
    () => ({ questions: lessonQuestionsAround(item), isFirstTime: item.card.isNew() }),
    [item],
    "lessonCardControls",
  );
  // The list is empty for a card that comes from no lesson slide. Otherwise it includes the item's
  // own question, so a length of 1 means that there is no other to choose.
  if (questions.length === 0) return null;
  const turnOff = (zibs: typeof questions) => void turnOffLessonQuestions(zibs, item, queue);
  return (
    <div className="flex items-center justify-end gap-1 pt-3" data-test="Lesson Card Controls">
      {isFirstTime &&
        (questions.length > 1 ? (
          <Menu
            placement="top-end"
            options={[
              { label: translate("Only this question"), action: () => turnOff([item.q]) },
              {
                label: translate("All {{count, number}} questions of this card", { count: questions.length }),
                // With three questions on the slide this turns off all three, while the option
                // above takes only the current one.
                action: () => turnOff(questions),
              },
            ]}
          >
            <NotNeeded />
          </Menu>
        ) : (
          <NotNeeded onClick={() => turnOff(questions)} />
        ))}
      <IconButton
        size="small"
        icon={ThumbsDownIcon}
        label={translate("Not a useful question")}
        onClick={() => void markLessonQuestionNotUseful(item, queue)}
      />
    </div>
  );
}

/**
 * Inside the menu it gets no click handler here, as the choice is made in the options; with a
 * single question it acts at once.
 */
const NotNeeded = (props: { onClick?(): void }) => (
  <Button kind="quiet" size="small" startEnhancer={SkipIcon} {...props}>
    {translate("I don't need to know this")}
  </Button>
);
