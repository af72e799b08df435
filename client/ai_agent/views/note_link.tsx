import type { ReactElement } from "react";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import { translate } from "#client/runtime/translate.ts";
import { CURRENT_KNOWLEDGE_BASE } from "#client/storage/ids/knowledge_base_id.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";

/** The present name of a note. Leads there. */
export function NoteLink({ zibId = "" }: { zibId?: string }): ReactElement {
  const { zib, name } = useNoteName(zibId);
  if (!zib) return <span className="zq-clr-content-tertiary">{translate("a deleted note")}</span>;
  return (
    <button
      type="button"
      className="inline text-start zq-clr-content-accent hover:underline"
      onClick={() => void (zib.isTaggedAsDocument() ? zib.zoomIntoZib() : zib.goToZib())}
    >
      {name}
    </button>
  );
}

export function NoteName({ zibId }: { zibId: string }): ReactElement {
  return <>{useNoteName(zibId).name}</>;
}

export function useNoteName(zibId: string | undefined, knowledgeBaseId = CURRENT_KNOWLEDGE_BASE) {
  return useReactive(
    () => {
      const zib = zibId ? getZibCollection(knowledgeBaseId).findOneAsyncReactive(zibId) : undefined;
      return { zib, name: zib?.getKeyAsStringAsyncReactive() || translate("Untitled") };
    },
    [zibId, knowledgeBaseId],
    "agentNoteName",
  );
}
