import { type ReactElement, useRef, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import type { KnowledgeBaseRecord } from "#client/storage/ids/knowledge_base_forms.ts";
import { Avatar } from "#client/ui/controls/avatar.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { knownKnowledgeBases } from "../open_knowledge_base.ts";

/** The name of the knowledge base. Its menu loads on first use. */
export function KnowledgeBaseButton(): ReactElement {
  const { emoji, name: ownName } = useReactive(currentRecord, [], "currentKnowledgeBase") ?? {};
  // That of an account has none until somebody gives it one, or an empty one.
  const name = ownName || translate("My notes");
  const button = useRef<HTMLButtonElement>(null);
  const [opened, setOpened] = useState<typeof import("./knowledge_base_menu.tsx")>();
  const toggle = async () => setOpened(opened ? undefined : await import("./knowledge_base_menu.tsx"));
  return (
    <>
      <button
        ref={button}
        type="button"
        aria-haspopup="menu"
        aria-expanded={opened !== undefined}
        data-test="knowledge-base-menu"
        className="-mx-2 flex h-[30px] min-w-0 flex-1 items-center gap-2 rounded-sm px-2 text-start transition-colors hover:zq-clr-background-tertiary"
        onClick={toggle}
      >
        <Avatar name={name} emoji={emoji} />
        <span className="truncate">{name}</span>
      </button>
      {opened && <opened.KnowledgeBaseMenu anchor={button.current!} onClose={() => setOpened(undefined)} />}
    </>
  );
}

function currentRecord(): KnowledgeBaseRecord | undefined {
  return knownKnowledgeBases().find(({ _id }) => _id === currentKnowledgeBaseId());
}
