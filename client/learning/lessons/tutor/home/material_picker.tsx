/*
 * Shows a searchable popup of uploaded files and the folders and documents around them, and hands
 * the chosen notes to its caller. The list is loaded once per opening, narrowed by mode and search
 * text, and either answered by one click or collected with ticks until "Choose" is pressed.
 * Folders and documents are handed over as they are, so the caller has to find the files in them.
 */
import { type ReactElement, useState } from "react";
import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import { getTinyGraphAsync, getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { Checkbox } from "#client/ui/controls/checkbox.tsx";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { FileIcon, FolderOneIcon, TextDocumentIcon } from "#client/ui/icons/icons.ts";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";

interface MaterialQuestion {
  title: string;
  /** Only one file can be chosen. */
  single: boolean;
  /**
   * Ids that are ticked on opening. Later changes to this list have no effect on an open picker.
   */
  initialPicked: readonly string[];
  /**
   * Called after the popup has closed, and not waited for.
   */
  onPick(picked: readonly ZibObject[]): void;
}

/** Asks for files to study, or for the folders and documents that they belong to. */
export function openPracticeMaterialPicker({ title, ...question }: MaterialQuestion): void {
  setPopupContent(<MaterialPicker {...question} />, { title });
}

function MaterialPicker({ single, initialPicked, onPick }: Omit<MaterialQuestion, "title">): ReactElement {
  // Ticks are held by id, since the notes themselves are not loaded yet when the picker opens.
  const [pickedIds, setPickedIds] = useState<ReadonlySet<string>>(new Set(initialPicked));
  const [sought, setSought] = useState("");
  // Undefined while loading, which shows the spinner. The hooks all stand above that early return,
  // as React needs them in the same order on every render.
  const material = useAsync(findMaterial, []);
  if (!material) return <CenteredSpinner />;
  // A folder or document can stand for several files, so neither is offered where one file is
  // wanted.
  const offered = single ? material.filter(({ kind }) => kind === "pdf") : material;
  // An empty search keeps everything, because every name includes the empty string. " Bio " finds
  // "biology".
  const shown = offered.filter(({ name }) => name.toLowerCase().includes(sought.trim().toLowerCase()));
  // The popup closes first. The other way round, a popup opened by onPick would be the one to be
  // closed.
  const finish = (picked: readonly ZibObject[]) => {
    closePopup();
    onPick(picked);
  };
  // With one file to choose, the click is already the answer. Otherwise the set is copied, as
  // React would not render again for the same set changed in place. delete tells whether the id
  // was there: from a and b, a click on b leaves a, and the next one adds b again.
  const toggle = (zib: ZibObject) => {
    if (single) return finish([zib]);
    const next = new Set(pickedIds);
    if (!next.delete(zib._id)) next.add(zib._id);
    setPickedIds(next);
  };
  // The row's button does the toggling, and the checkbox merely shows the state, hence its empty
  // onChange and the ignored pointer. "Choose" goes through the whole material and not just the
  // rows shown, so ticks hidden by a search still count, and the result comes in list order, not
  // in click order.
  return (
    <div className="flex flex-col gap-3">
      <TextField
        autoFocus
        value={sought}
        onChange={setSought}
        placeholder={translate("Search")}
        aria-label={translate("Search")}
      />
      <ul className="-mx-2 max-h-[50vh] min-h-24 overflow-y-auto">
        {shown.map(({ zib, name, kind }) => (
          <li key={zib._id}>
            <button
              type="button"
              aria-pressed={single ? undefined : pickedIds.has(zib._id)}
              className="flex h-9 w-full items-center gap-2.5 rounded-sm px-2 text-start text-ui hover:zq-clr-background-secondary"
              onClick={() => toggle(zib)}
            >
              {!single && (
                <span className="pointer-events-none flex">
                  <Checkbox aria-label={name} checked={pickedIds.has(zib._id)} onChange={() => {}} />
                </span>
              )}
              <MaterialIcon kind={kind} />
              <span className="min-w-0 flex-1 truncate">{name}</span>
            </button>
          </li>
        ))}
        {shown.length === 0 && (
          <li className="px-2 py-3 text-ui zq-clr-content-secondary">
            {material.length === 0
              ? translate("There are no PDFs in your notes yet. Drop one into the window first.")
              : translate("No search results")}
          </li>
        )}
      </ul>
      {!single && (
        <Button
          kind="primary"
          className="self-end"
          disabled={pickedIds.size === 0}
          onClick={() => finish(material.filter(({ zib }) => pickedIds.has(zib._id)).map(({ zib }) => zib))}
        >
          {translate("Choose")}
        </Button>
      )}
    </div>
  );
}

type MaterialKind = "pdf" | "folder" | "document";

function MaterialIcon({ kind }: { kind: MaterialKind }): ReactElement {
  // Typed by MaterialKind, so a new kind without an icon here fails to compile.
  const Icon = { pdf: FileIcon, folder: FolderOneIcon, document: TextDocumentIcon }[kind];
  return <Icon size={16} className="shrink-0 zq-clr-content-secondary" />;
}

interface Material {
  zib: ZibObject;
  name: string;
  kind: MaterialKind;
}

/** The newest PDFs first, then where they stand. */
async function findMaterial(): Promise<Material[]> {
  const graph = await getTinyGraphAsync(currentKnowledgeBaseId());
  // The same powerup by which pdfsIn recognises a PDF, so files offered here pass its filter.
  const ids = await graph.getZibIdsTaggedWithPowerupAsync(BuiltInPowerupCode.UploadedFile);
  const found = await getZibCollection(currentKnowledgeBaseId()).findManyAsync(ids);
  // A file without a creation time counts as 0 and goes to the end: times 20, none and 30 come out
  // as 30, 20, none.
  const pdfs = found.sort((a, b) => (b.createdAt ?? 0) - (a.createdAt ?? 0));
  const around = await Promise.all(
    pdfs.map(async (pdf) => [await pdf.parentZibAsync(), ...(await pdf.documentsThisIsASourceOfAsync())]),
  );
  // Parents that are missing or are plain notes drop out. The set keeps a container met through
  // several PDFs once, in the place where the newest of them brought it in.
  const containers = new Set(around.flat().filter((zib) => zib && (zib.isFolder() || zib.isTaggedAsDocument())));
  return [
    ...pdfs.map((zib) => ({ zib, name: titleOrUntitled(zib), kind: "pdf" as const })),
    ...[...containers].map((zib) => {
      // The filter above has removed the empty ones, which the type does not show. A folder that
      // is also tagged as a document counts as a folder.
      return {
        zib: zib!,
        name: titleOrUntitled(zib!),
        kind: zib!.isFolder() ? ("folder" as const) : ("document" as const),
      };
    }),
  ];
}
