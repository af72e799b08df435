import { useState } from "react";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { localStorageIfAny, readLocalStorage } from "#libs/shared/local_storage.ts";

/** The text of a field, also after the window was closed. An empty one leaves nothing behind: whoever has sent it sets "". */
export function useKeptDraft(name: string): [string, (text: string) => void] {
  const key = `draft.${currentKnowledgeBaseId()}.${name}`;
  const [text, setText] = useState(() => readLocalStorage(key) ?? "");
  const change = (next: string) => {
    setText(next);
    try {
      if (next) localStorageIfAny()?.setItem(key, next);
      else localStorageIfAny()?.removeItem(key);
    } catch {
      // It is full. The text stays as long as the window.
    }
  };
  return [text, change];
}
