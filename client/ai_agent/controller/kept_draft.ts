import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { localStorageIfAny, readLocalStorage } from "#libs/shared/local_storage.ts";

/**
 * What somebody has written to the tutor and not sent yet. In the session storage for this window over its reloads; in the local storage
 * for the next start. `place`: where the tutor has a conversation of its own.
 */
export function keptDraftAt(place?: string) {
  const storedKey = () => ["aiAgentComposer", currentKnowledgeBaseId(), ...(place ? [place] : [])].join(".");
  return {
    get: (): string => sessionStorage.getItem(storedKey()) ?? readLocalStorage(storedKey()) ?? "",
    set(text: string): void {
      if (sessionStorage.getItem(storedKey()) === text) return;
      sessionStorage.setItem(storedKey(), text);
      if (text) localStorageIfAny()?.setItem(storedKey(), text);
      else localStorageIfAny()?.removeItem(storedKey());
    },
  };
}

export const keptDraft = keptDraftAt();
