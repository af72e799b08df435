/*
 * Draws the card for a proposal of the agent, from the preview with its button to the line that
 * tells what was done. The state of the card decides: while it is pending, the heading, the
 * preview and the button show what would happen, and later the heading links to the notes that
 * came of it. A press loads the writing code, hands it to pressCard, and then offers to undo the
 * step that was added. Tags are taken back on the card itself instead. Buttons that write appear
 * only while the card's own knowledge base is open.
 */
import { type ReactElement, type ReactNode, useState } from "react";
import { undoHistory } from "#client/model/undo/undo_history.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { ChevronUpDownIcon } from "#client/ui/icons/icons.ts";
import { ShowPictureButton } from "#client/ui/markdown/named_picture.tsx";
import { Menu } from "#client/ui/popups/menu.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import type { AgentConversation } from "../controller/agent_conversation.ts";
import { allowPicture, changeCard, pressCard } from "../controller/card_presses.ts";
import type { ToolEvent } from "../controller/events.ts";
import type { AgentCard, Position, WrittenProposal } from "../drafts/agent_card.ts";
import { imagesOfDraft } from "../drafts/draft_lines.ts";
import { toolErrorTextForDisplay } from "../tools/tool_handler.ts";
import { Proposal } from "./card_contents.tsx";
import { NoteLink, useNoteName } from "./note_link.tsx";

interface AgentCardViewProps {
  conversation: AgentConversation;
  event: ToolEvent;
  card: AgentCard & WrittenProposal;
  isSaving: boolean;
}

/** A proposal of the agent. It shows what its button does to the notes as they are now, and nothing happens without a press. */
export function AgentCardView({ conversation, event, card, isSaving }: AgentCardViewProps): ReactElement {
  // The place that the agent proposed is only where the choice starts. What the user picks stays
  // in this component until the press sends it along.
  const [position, setPosition] = useState<Position>("position" in card ? card.position : "bottom");
  // The ids on the card belong to the knowledge base in which it was made. In another one the
  // preview still shows, but a note takes the place of the button.
  const isHere = card.knowledgeBaseId === currentKnowledgeBaseId();
  const isPending = card.state === "pending";
  // A pending lesson shows just its title and the button, without the text that it would be made
  // from.
  const isLesson = card.kind === "create_document" && card.isLessonSource === true;
  const press = async () => {
    try {
      const { writeCard } = await import("../drafts/write_card.ts");
      const choice = card.kind === "append_to_document" ? { position } : {};
      // Must be read before pressCard runs. tellThatSaved compares it with the step after the
      // press to learn whether this press wrote anything that can be undone.
      const { lastStep } = undoHistory;
      // When pressCard answers false, no notice appears.
      if (await pressCard(conversation, event, writeCard, choice)) tellThatSaved(card, lastStep);
    } catch (error) {
      // Only the message of a real Error is shown. For other thrown values undefined is passed on,
      // which gives "Unknown error".
      toast.error(toolErrorTextForDisplay(error instanceof Error ? error.message : undefined));
    }
  };
  return (
    <div className="rounded-md border p-4 text-base">
      <div className={`text-ui zq-clr-content-secondary ${isPending ? "mb-2" : ""}`}>
        <Heading card={card} />
      </div>
      {isPending && !isLesson && <Proposal card={card} />}
      {isPending && !isLesson && "images" in card && (
        <PicturesOfSources conversation={conversation} event={event} card={card} />
      )}
      {isPending && !isHere && (
        <p className="mt-3 text-ui zq-clr-content-tertiary">
          {translate("This belongs to another knowledge base. Open that one to save it.")}
        </p>
      )}
      {card.kind === "tag" && !isPending && isHere && (
        <TagActions conversation={conversation} event={event} card={card} />
      )}
      {isPending && isHere && (
        <div className="mt-3 flex items-center gap-2">
          <Button
            kind={card.kind === "delete" ? "danger" : "primary"}
            isLoading={isSaving}
            onClick={() => void press()}
          >
            {buttonOf(card)}
          </Button>
          {card.kind === "append_to_document" && (
            <Menu
              options={(["top", "bottom"] as const).map((place) => ({
                label: nameOfPosition(place),
                isSelected: place === position,
                // This only changes the choice. Nothing is written until the button beside it is
                // pressed.
                action: () => setPosition(place),
              }))}
            >
              <Button kind="quiet" endEnhancer={ChevronUpDownIcon}>
                {nameOfPosition(position)}
              </Button>
            </Menu>
          )}
        </div>
      )}
    </div>
  );
}

/** In the draft they are links. */
function PicturesOfSources(
  props: Omit<AgentCardViewProps, "isSaving"> & { card: { images: readonly string[]; markdownText: string } },
): ReactElement | null {
  const { conversation, event, card } = props;
  const pictures = useAsync(() => imagesOfDraft(card.markdownText), [card.markdownText], []);
  // A picture that the card already lists needs no button. One whose address no note or source has
  // named is not offered here either, so it stays a link in the draft.
  const named = pictures.filter((url) => !card.images.includes(url) && conversation.isNamedUrl(url));
  if (named.length === 0) return null;
  return (
    <div className="mt-3 flex max-h-40 flex-wrap gap-2 overflow-y-auto">
      {named.map((url) => (
        <ShowPictureButton key={url} url={url} onPress={() => void allowPicture(conversation, event, url)} />
      ))}
    </div>
  );
}

function TagActions({ conversation, event, card }: Omit<AgentCardViewProps, "isSaving">): ReactElement {
  const [isUndoing, setUndoing] = useState(false);
  const isUndone = card.state === "undone";
  // The tag may be missing, for example while its name is still being looked up. Then only the
  // button for undoing is there.
  const { zib: tag } = useNoteName(card.tagZibId);
  const undo = async () => {
    setUndoing(true);
    try {
      // The tags go first and the card is marked after that. If taking them back fails, the card
      // keeps its state and the button can be pressed again, since the finally block ends the
      // loading in either case.
      await (await import("../drafts/write_card.ts")).takeTagBack(card);
      await changeCard(conversation, event.toolCallId, { ...card, state: "undone" });
    } finally {
      setUndoing(false);
    }
  };
  return (
    <div className="mt-3 flex gap-2">
      {tag && (
        <Button kind="primary" onClick={() => void tag.zoomIntoZib()}>
          {translate("Open Tag")}
        </Button>
      )}
      <Button disabled={isUndone} isLoading={isUndoing} onClick={() => void undo()}>
        {isUndone ? translate("Undone") : translate("Undo")}
      </Button>
    </div>
  );
}

/** Taking it back must not take back what was written since. */
function tellThatSaved(card: AgentCard, stepBefore: typeof undoHistory.lastStep): void {
  // Documents that go have a notice of their own, and tags a button on the card.
  if (card.kind === "delete" || card.kind === "tag") return;
  // The step as it is right after saving. The button of the notice may be pressed much later, so
  // takeBack looks at the history again and undoes only if this step is still the last one. Say
  // step A was saved and the user then typed, giving step B: undoing now would take back B, so a
  // hint appears instead.
  const step = undoHistory.lastStep;
  const takeBack = () => {
    if (undoHistory.lastStep === step) void undoHistory.undo();
    else toast.info(translate("Something was written since. Undo that first."));
  };
  // It may have been saved already, before the application ended.
  const action = step === stepBefore ? undefined : { label: translate("Undo"), run: takeBack };
  toast.success(translate("Saved."), { id: "agent-saved", action });
}

/**
 * Lessons are cards of the kind "create_document", too, so they must be caught before the general
 * "Save" at the end.
 */
function buttonOf(card: AgentCard & WrittenProposal): string {
  const { kind } = card;
  if (kind === "delete") return translate("Delete");
  if (kind === "create_document" && card.isLessonSource) return translate("Create Lesson");
  return kind === "tag" ? translate("Apply") : translate("Save");
}

const nameOfPosition = (position: Position) =>
  position === "top" ? translate("At the top") : translate("At the bottom");

function Deleted({ zibId }: { zibId: string }): ReactElement {
  // The heading is drawn for a card whose deletion is done. If the note can be found all the same,
  // it has come back, and the card links to it again.
  const { zib } = useNoteName(zibId);
  if (!zib) return <>{translate("Deleted. It is in the trash.")}</>;
  return (
    <>
      {translate("Deleted, and put back:")} <NoteLink zibId={zibId} />
    </>
  );
}

/**
 * The singular has a text of its own, so the plural one is also what a count of 0 gets.
 */
const toTag = (numZibs: number, tagName: string) =>
  numZibs === 1
    ? translate("Tag 1 bullet with {{tagName}}", { tagName })
    : translate("Tag {{numZibs,number}} bullets with {{tagName}}", { numZibs, tagName });

const tagged = (numZibs: number, tagName: string) =>
  numZibs === 1
    ? translate("Tagged 1 bullet with {{tagName}}", { tagName })
    : translate("Tagged {{numZibs,number}} bullets with {{tagName}}", { numZibs, tagName });

function Heading({ card }: { card: AgentCard & WrittenProposal }): ReactNode {
  const isPending = card.state === "pending";
  // Without madeZibIds the count is 0 and madeId is undefined. While the card is pending, the
  // branches below do not use either of them.
  const { length: numMade, 0: madeId } = card.madeZibIds ?? [];
  switch (card.kind) {
    case "create_document":
      if (card.isLessonSource && isPending) return <b>{card.title}</b>;
      return isPending ? (
        <>
          {translate("Preview ready to save as:")} <b>{card.title}</b>
        </>
      ) : (
        <>
          {card.isLessonSource ? translate("Lesson created:") : translate("Created document:")}{" "}
          <NoteLink zibId={madeId} />
        </>
      );
    case "append_to_document":
      return (
        <>
          {isPending
            ? translate("Preview ready to insert into:")
            : numMade === 1
              ? translate("Added 1 bullet to:")
              : translate("Added {{numZibs,number}} bullets to:", { numZibs: numMade })}{" "}
          <NoteLink zibId={card.zibId} />
        </>
      );
    // While this is pending there is no link here, as the preview below shows the present line
    // struck through above the new one.
    case "replace_zib":
      return (
        <>
          {isPending ? translate("Preview ready to replace:") : translate("Updated bullet:")}{" "}
          {!isPending && <NoteLink zibId={card.zibId} />}
        </>
      );
    case "delete":
      return isPending ? translate("Delete this?") : <Deleted zibId={card.zibId} />;
    // Before the press this counts the notes that the agent proposes to tag, afterwards those that
    // the card records in madeZibIds. The two numbers need not be equal.
    case "tag":
      return isPending ? toTag(card.zibIds.length, card.tagName) : tagged(numMade, card.tagName);
    case "todo":
      return isPending ? (
        translate("A new to-do")
      ) : (
        <>
          {translate("Added a to-do:")} <NoteLink zibId={madeId} />
        </>
      );
    case "user_name":
      return isPending
        ? translate("Should the tutor call you {{name}}?", { name: card.name })
        : translate("The tutor calls you {{name}} now.", { name: card.name });
    // A table that was put into a present note links to that note. Without a zibId the link goes
    // to the first note that was made.
    case "simple_table":
    case "tag_table":
      return isPending ? (
        translate("Preview of a table")
      ) : (
        <>
          {translate("Inserted a table:")} <NoteLink zibId={card.zibId ?? madeId} />
        </>
      );
  }
}
