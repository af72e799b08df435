import { useEffect, useMemo, useState } from "react";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { localStorageIfAny, readLocalStorage } from "#libs/shared/local_storage.ts";

/** What somebody has typed and not sent yet: a window has its own over its reloads, a new one begins with what was typed last. */
export function keptDraft(kind: string, name?: string) {
  const key = [kind, currentKnowledgeBaseId(), name].filter(Boolean).join(".");
  return {
    get: (): string => sessionStorage.getItem(key) ?? readLocalStorage(key) ?? "",
    set(text: string): void {
      if (sessionStorage.getItem(key) === text) return;
      try {
        sessionStorage.setItem(key, text);
        if (text) localStorageIfAny()?.setItem(key, text);
        else localStorageIfAny()?.removeItem(key);
      } catch {
        // It is full. The text stays as long as the window.
      }
    },
    /** The next `get` answers what was typed last in any window. */
    forgetOwn: (): void => sessionStorage.removeItem(key),
  };
}

const kindsOfFields = ["draft", "aiAgentComposer"];

/** For who is about to go on in another knowledge base, as with a new account, which some fields have asked for. */
export function takeDraftsAlong(to: string): void {
  for (const [key, text] of Object.entries({ ...localStorageIfAny() })) {
    const [kind = "", knowledgeBaseId, ...name] = key.split(".");
    if (knowledgeBaseId !== currentKnowledgeBaseId() || !kindsOfFields.includes(kind)) continue;
    // Another person may sign in from there later, and a long text has no room twice.
    localStorageIfAny()?.removeItem(key);
    localStorageIfAny()?.setItem([kind, to, ...name].join("."), text);
  }
}

/** The text of a field, also after the window was closed. An empty one leaves nothing behind: whoever has sent it sets "". */
export function useKeptDraft(name: string): [string, (text: string) => void] {
  const draft = useMemo(() => keptDraft("draft", name), [name]);
  const [text, setText] = useState(draft.get);
  useEffect(() => draft.forgetOwn, [draft]);
  const change = (next: string) => {
    setText(next);
    draft.set(next);
  };
  return [text, change];
}

/**
 * The same for a form: what was changed of the fields with which it opens. It is kept until they stand as at first, or until whoever has
 * sent the form forgets it. Fields that change together are set together.
 */
export function useKeptFields<Fields extends object>(name: string, given: Fields) {
  const [text, setText] = useKeptDraft(name);
  const fields: Fields = text ? { ...given, ...JSON.parse(text) } : given;
  const set = (next: Partial<Fields>) => {
    const changed = Object.entries({ ...fields, ...next }).filter(
      ([key, value]) => value !== given[key as keyof Fields],
    );
    setText(changed.length > 0 ? JSON.stringify(Object.fromEntries(changed)) : "");
  };
  return { fields, set, forget: () => setText("") };
}
