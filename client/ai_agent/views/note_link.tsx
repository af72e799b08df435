/*
 * Shows notes by name inside answers and cards: as a link, as a pinned label with an icon, or as
 * bare text. All three get the note and its title from `useNoteName`, which reads them reactively,
 * so a renamed note changes where it is shown. A note that is not found becomes other words in a
 * link, and no label at all when pinned.
 */
import type { ReactElement } from "react";
import { titleOrUntitledAsyncReactive } from "#client/model/zib/title_with_references.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { FileIcon, RecordLectureIcon, TextDocumentIcon, VideoIcon, WebsiteIcon } from "#client/ui/icons/icons.ts";
import type { Icon } from "#client/ui/icons/make_icon.tsx";
import { kindOfSource } from "../contexts/source_names.ts";
import { agentWindow } from "../needs.ts";

/** The present name of a note, or other words for it. Leads there. */
export function NoteLink({ zibId = "", children }: { zibId?: string; children?: string }): ReactElement {
  // `children` replace the title as the text of the link, but the note is still looked up, since
  // without it there is nowhere to lead.
  const { zib, name } = useNoteName(zibId);
  if (!zib) return <span className="zq-clr-content-tertiary">{translate("a deleted note")}</span>;
  return (
    <button
      type="button"
      className="inline text-start zq-clr-content-accent hover:underline"
      onClick={() => void (zib.isTaggedAsDocument() ? zib.zoomIntoZib() : zib.goToZib())}
    >
      {children ?? name}
    </button>
  );
}

/**
 * Kinds that are not listed here, `undefined` among them, get the icon of a text document from
 * `PinnedNote`.
 */
const iconsOfKinds = new Map<string | undefined, Icon>([
  ["pdf", FileIcon],
  ["video", VideoIcon],
  ["web_page", WebsiteIcon],
  ["recording", RecordLectureIcon],
]);

/** A file or note that an answer puts beside its words. Of a PDF that is open nobody needs to be told. */
export function PinnedNote({ zibId = "" }: { zibId?: string }): ReactElement | null {
  const { zib } = useNoteName(zibId);
  // The list of open documents is read inside the reactive function, so the label can come and go
  // as documents are opened and closed.
  const isOpen = useReactive(() => agentWindow().openDocumentIds().includes(zibId), [zibId], "agentPinnedNote");
  if (!zib) return null;
  const kind = kindOfSource(zib);
  // Both conditions are needed: an open video keeps its label, and so does a PDF that is closed.
  if (isOpen && kind === "pdf") return null;
  const KindIcon = iconsOfKinds.get(kind) ?? TextDocumentIcon;
  return (
    <span className="mx-0.5 inline-flex items-center gap-1 rounded-sm px-1.5 align-bottom zq-clr-background-secondary">
      <KindIcon size={14} className="shrink-0" />
      <NoteLink zibId={zibId} />
    </span>
  );
}

export function NoteName({ zibId }: { zibId: string }): ReactElement {
  return <>{useNoteName(zibId).name}</>;
}

/**
 * The default is worked out at each render and is among the dependencies, so another current
 * knowledge base leads to a new lookup.
 */
export function useNoteName(zibId: string | undefined, knowledgeBaseId = currentKnowledgeBaseId()) {
  return useReactive(
    () => {
      // A missing or empty id does not reach the collection. The title function then gets
      // `undefined` and supplies the name.
      const zib = zibId ? getZibCollection(knowledgeBaseId).findOneAsyncReactive(zibId) : undefined;
      return { zib, name: titleOrUntitledAsyncReactive(zib) };
    },
    [zibId, knowledgeBaseId],
    "agentNoteName",
  );
}
