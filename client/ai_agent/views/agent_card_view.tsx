import { type ReactElement, type ReactNode, useEffect, useState } from "react";
import type { CopiedLine } from "#client/editor/clipboard/copied_lines.ts";
import { RichTextViewer } from "#client/editor/line/rich_text_viewer.tsx";
import { undoHistory } from "#client/model/undo/undo_history.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { CURRENT_KNOWLEDGE_BASE, resolveKnowledgeBaseId } from "#client/storage/ids/knowledge_base_id.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { ChevronUpDownIcon } from "#client/ui/icons/icons.ts";
import { Menu } from "#client/ui/popups/menu.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import type { AgentConversation } from "../controller/agent_conversation.ts";
import { changeCard, pressCard } from "../controller/card_presses.ts";
import type { ToolEvent } from "../controller/events.ts";
import type { AgentCard, Position } from "../drafts/agent_card.ts";
import { toolErrorTextForDisplay } from "../tools/tool_handler.ts";
import { NoteLink, useNoteName } from "./note_link.tsx";

interface AgentCardViewProps {
  conversation: AgentConversation;
  event: ToolEvent;
  card: AgentCard;
  isSaving: boolean;
}

/** A proposal of the agent. It shows what its button does to the notes as they are now, and nothing happens without a press. */
export function AgentCardView({ conversation, event, card, isSaving }: AgentCardViewProps): ReactElement {
  const [position, setPosition] = useState<Position>("position" in card ? card.position : "bottom");
  const isHere = card.knowledgeBaseId === resolveKnowledgeBaseId(CURRENT_KNOWLEDGE_BASE);
  const isPending = card.state === "pending";
  const press = async () => {
    try {
      const { writeCard } = await import("../drafts/write_card.ts");
      const choice = card.kind === "append_to_document" ? { position } : {};
      const { lastStep } = undoHistory;
      if (await pressCard(conversation, event, writeCard, choice)) tellThatSaved(card, lastStep);
    } catch (error) {
      toast.error(toolErrorTextForDisplay(error instanceof Error ? error.message : undefined));
    }
  };
  return (
    <div className="rounded-md border p-4 text-base">
      <div className={`text-ui zq-clr-content-secondary ${isPending ? "mb-2" : ""}`}>
        <Heading card={card} />
      </div>
      {isPending && <Proposal card={card} />}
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
          {card.kind === "flashcards" ? (
            <Button kind="primary" onClick={() => void makeCards(card)}>
              {translate("Make flashcards")}
            </Button>
          ) : card.kind === "command" ? (
            <Button kind="primary" onClick={() => void runCommand(card.name)}>
              {translate("Run")}
            </Button>
          ) : (
            <Button
              kind={card.kind === "delete" ? "danger" : "primary"}
              isLoading={isSaving}
              onClick={() => void press()}
            >
              {buttonOf(card)}
            </Button>
          )}
          {card.kind === "append_to_document" && (
            <Menu
              options={(["top", "bottom"] as const).map((place) => ({
                label: nameOfPosition(place),
                isSelected: place === position,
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

function TagActions({ conversation, event, card }: Omit<AgentCardViewProps, "isSaving">): ReactElement {
  const [isUndoing, setUndoing] = useState(false);
  const isUndone = card.state === "undone";
  const { zib: tag } = useNoteName(card.tagZibId);
  const undo = async () => {
    setUndoing(true);
    try {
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
  const step = undoHistory.lastStep;
  const takeBack = () => {
    if (undoHistory.lastStep === step) void undoHistory.undo();
    else toast.info(translate("Something was written since. Undo that first."));
  };
  // It may have been saved already, before the application ended.
  const action = step === stepBefore ? undefined : { label: translate("Undo"), run: takeBack };
  toast.success(translate("Saved."), { id: "agent-saved", action });
}

async function makeCards(card: Extract<AgentCard, { kind: "flashcards" }>): Promise<void> {
  const { makeCardsOfDocument, makeCardsOfText } = await import("../drafts/make_cards.ts");
  if (card.text !== undefined) return makeCardsOfText(card.title, card.text);
  const { findSharedNote } = await import("#client/editor/note_views/shared_notes.ts");
  const document = await findSharedNote(card.zibId ?? "");
  if (document) await makeCardsOfDocument(document);
  else toast.error(translate("This document is gone."));
}

async function runCommand(name: string): Promise<void> {
  const { listCommands } = await import("../tools/command_tools.ts");
  const command = listCommands().find((each) => each.name === name);
  if (command) await command.action();
  else toast.error(translate("This command cannot be used here."));
}

function buttonOf({ kind }: AgentCard): string {
  if (kind === "delete") return translate("Delete");
  return kind === "tag" ? translate("Apply") : translate("Save");
}

const nameOfPosition = (position: Position) =>
  position === "top" ? translate("At the top") : translate("At the bottom");

function Heading({ card }: { card: AgentCard }): ReactNode {
  const isPending = card.state === "pending";
  const [madeId] = card.madeZibIds ?? [];
  switch (card.kind) {
    case "create_document":
      return isPending ? (
        <>
          {translate("Preview ready to save as:")} <b>{card.title}</b>
        </>
      ) : (
        <>
          {translate("Created document:")} <NoteLink zibId={madeId} />
        </>
      );
    case "append_to_document":
      return (
        <>
          {isPending
            ? translate("Preview ready to insert into:")
            : translate("Added {{numZibs,number}} bullets to:", { numZibs: card.madeZibIds?.length ?? 0 })}{" "}
          <NoteLink zibId={isPending ? card.zibId : (madeId ?? card.zibId)} />
        </>
      );
    case "replace_zib":
      return (
        <>
          {isPending ? translate("Preview ready to replace:") : translate("Updated bullet:")}{" "}
          {!isPending && <NoteLink zibId={card.zibId} />}
        </>
      );
    case "delete":
      return isPending ? translate("Delete this?") : translate("Deleted. It is in the trash.");
    case "tag":
      return isPending
        ? translate("Tag {{numZibs,number}} bullets with {{tagName}}", {
            numZibs: card.zibIds.length,
            tagName: card.tagName,
          })
        : translate("Tagged {{numZibs,number}} bullets with {{tagName}}", {
            numZibs: card.madeZibIds?.length ?? 0,
            tagName: card.tagName,
          });
    case "simple_table":
      return isPending ? (
        translate("Preview of a table")
      ) : (
        <>
          {translate("Inserted a table:")} <NoteLink zibId={card.zibId ?? madeId} />
        </>
      );
    case "flashcards":
      return translate("Flashcards from {{documentName}}", { documentName: card.title });
    case "command":
      return (
        <>
          <b>{card.name}</b> {card.description}
        </>
      );
  }
}

function Proposal({ card }: { card: AgentCard }): ReactElement | null {
  switch (card.kind) {
    case "create_document":
    case "append_to_document":
      return <DraftText card={card} />;
    case "replace_zib":
      return (
        <>
          <PresentText zibId={card.zibId} className="mb-1 zq-clr-content-tertiary line-through" />
          <DraftText card={card} />
        </>
      );
    case "delete":
      return <WhatGoes zibId={card.zibId} />;
    case "tag":
      return (
        <ul>
          {card.zibIds.map((zibId) => (
            <li key={zibId}>
              <NoteLink zibId={zibId} />
            </li>
          ))}
        </ul>
      );
    case "simple_table":
      return <TableText rows={card.rows} />;
    default:
      return null;
  }
}

function PresentText({ zibId, className }: { zibId: string; className?: string }): ReactElement {
  const { name, zib } = useNoteName(zibId);
  return <p className={className}>{zib ? name : translate("This bullet is gone.")}</p>;
}

/** There is no second question, so this one says how much goes. */
function WhatGoes({ zibId }: { zibId: string }): ReactElement {
  const { name, zib } = useNoteName(zibId);
  if (!zib) return <p>{translate("This bullet is gone.")}</p>;
  return (
    <p>
      <b>{name}</b>
      {", "}
      {translate("with {{numZibs,number}} bullets below it", { numZibs: linesBelow(zib) })}
    </p>
  );
}

const linesBelow = (zib: ZibObject) => zib.numDescendants();

type Draft = Extract<AgentCard, { markdownText: string }>;

function DraftText({ card }: { card: Draft }): ReactElement {
  const [lines, setLines] = useState<readonly CopiedLine[]>([]);
  const { markdownText, images, knowledgeBaseId } = card;
  useEffect(() => {
    let isCurrent = true;
    void import("../drafts/write_card.ts")
      .then(({ readyLines }) => readyLines(markdownText, images, knowledgeBaseId))
      .then((read) => isCurrent && setLines(read));
    return () => {
      isCurrent = false;
    };
  }, [markdownText, images, knowledgeBaseId]);
  return <Lines lines={lines} place="" />;
}

function Lines({ lines, place }: { lines: readonly CopiedLine[]; place: string }): ReactElement | null {
  if (lines.length === 0) return null;
  return (
    <ul className={place === "" ? "max-h-96 overflow-y-auto" : "ms-2 border-s ps-3"}>
      {lines.map(({ key, value, children }, i) => {
        const id = `${place}.${i}`;
        return (
          <li key={id} className="py-0.5">
            <div className="flex items-baseline gap-2">
              <span aria-hidden className="size-[7px] shrink-0 rounded-full border-[1.5px] zq-clr-border-accent" />
              <div className="flex min-w-0 flex-wrap gap-x-2">
                <RichTextViewer richText={key} />
                {value && value.length > 0 && (
                  <>
                    <span className="zq-clr-content-tertiary">→</span>
                    <RichTextViewer richText={value} />
                  </>
                )}
              </div>
            </div>
            <Lines lines={children} place={id} />
          </li>
        );
      })}
    </ul>
  );
}

function TableText({ rows }: { rows: readonly (readonly string[])[] }): ReactElement {
  const [head = [], ...others] = rows;
  const placed = (cells: readonly string[]) => cells.map((text, i) => ({ id: `${i}`, text }));
  return (
    <div className="max-h-96 overflow-auto">
      <table className="text-ui">
        <thead>
          <tr>
            {placed(head).map(({ id, text }) => (
              <th key={id} className="border px-2 py-1 text-start font-medium">
                {text}
              </th>
            ))}
          </tr>
        </thead>
        <tbody>
          {others.map((cells, row) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: a preview never changes
            <tr key={row}>
              {placed(cells).map(({ id, text }) => (
                <td key={id} className="border px-2 py-1">
                  {text}
                </td>
              ))}
            </tr>
          ))}
        </tbody>
      </table>
    </div>
  );
}
