/*
 * Asks what to export and in which format, runs the export and reports how it ended. Both exported
 * functions lead to the same popup: one first looks up the document on screen, the other takes
 * what it is given. The popup component holds the choices and the progress in its own state, and
 * that progress alone decides whether the choices or a progress bar are shown. Starting an export
 * waits for a sync, writes the files, closes the popup if it is still there, and then shows a
 * toast.
 */
import { type ReactElement, useEffect, useRef, useState } from "react";
import { PrivateNotesHint } from "#client/editor/note_views/private_notes_hint.tsx";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { getDatabaseForOwner } from "#client/storage/documents/database.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { refusalIn } from "#client/storage/sqlite/refused_writes.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { ProgressBar } from "#client/ui/controls/progress_bar.tsx";
import { RadioButton, RadioGroup } from "#client/ui/controls/radio.tsx";
import { StickyFooter } from "#client/ui/popups/dialog.tsx";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { exportFormats, exportZib, FormatterName } from "../export/export_zib.ts";
import { documentOnScreen } from "../needs.ts";

/** For the command. `document`: the one whose outline is open. */
export async function exportFromHere(document?: ZibObject): Promise<void> {
  // The lookup runs only when no document was passed in. If it finds nothing either, the popup
  // opens without a document and offers just the formats, for all notes.
  openExportPopup(document ?? (await getZibCollection(currentKnowledgeBaseId()).findOneAsync(documentOnScreen().id())));
}

/** `document`: one that can be exported alone. `takesAll`: unless somebody chooses that, all notes are. */
export function openExportPopup(
  document?: ZibObject,
  knowledgeBaseId = currentKnowledgeBaseId(),
  takesAll = true,
): void {
  // A document changes the popup twice over: the title no longer speaks of all notes, and the
  // choice between all notes and this one appears.
  setPopupContent(<ExportChoice document={document} knowledgeBaseId={knowledgeBaseId} takesAll={takesAll} />, {
    title: document ? translate("Export") : translate("Export all notes"),
    size: "content",
    width: 480,
    contentClassName: "pt-1 flex flex-col",
    allowClickOutsideToCancel: true,
  });
}

/**
 * The answer is put behind a colon in the toast, so the known refusals are worded as the end of a
 * sentence. Any other error shows its own message.
 */
function reasonOf(error: unknown): string {
  const refusal = refusalIn(messageOf(error));
  if (refusal === "full") return translate("there is no room on your disk.");
  if (refusal === "unwritable") return translate("nothing can be written to that folder.");
  return messageOf(error);
}

interface ExportChoiceProps {
  document?: ZibObject;
  knowledgeBaseId: string;
  takesAll: boolean;
}

function ExportChoice({ document, knowledgeBaseId, takesAll }: ExportChoiceProps): ReactElement {
  const [formatterName, setFormatterName] = useState<FormatterName>(FormatterName.JSON);
  // Without a document there is nothing to switch this with, and its value makes no difference:
  // the export then covers all notes even if it is false.
  const [isWhole, setWhole] = useState(takesAll);
  // Undefined means that no export runs. Zero is a running one that has just begun, so a check for
  // truthiness would show the buttons again at the start.
  const [progress, setProgress] = useState<number>();
  // An export goes on when the popup is closed, and must not close the next one.
  const isOpen = useRef(false);
  // The flag is set in the effect and not only cleared there, so that it is right again if React
  // runs the effect a second time after its cleanup.
  useEffect(() => {
    isOpen.current = true;
    return () => {
      isOpen.current = false;
    };
  }, []);
  const start = async () => {
    setProgress(0);
    try {
      const documentZibToExport = isWhole ? undefined : document;
      // What this computer lacks would be missing without a word.
      const answer = await getDatabaseForOwner(knowledgeBaseId)?.waitForSync("export");
      // Progress arrives as a fraction: 0.25 is drawn as 25 percent further down.
      const folder = await exportZib({ knowledgeBaseId, formatterName, documentZibToExport, setProgress });
      // No folder means that nothing was saved, so neither toast appears. The popup stays open,
      // and the finally block brings its choices back.
      if (!folder) return;
      if (isOpen.current) await closePopup(true);
      // Where there is no database for the owner the answer is undefined, which counts as in time.
      // Only "late" leads to the longer warning.
      if (answer !== "late") {
        return void toast.success(translate("The export is saved in the folder “{{folder}}”.", { folder }));
      }
      toast.warning(
        translate(
          "The export is saved in the folder “{{folder}}”. The notes could not be synced before, so those of your other devices may be missing.",
          { folder },
        ),
      );
    } catch (error) {
      console.error("Export failed", error);
      toast.error(translate("The export could not be saved: {{reason}}", { reason: reasonOf(error) }));
    } finally {
      // This runs after success, failure and the early returns alike. After an error the popup is
      // still open, and another format or another try is possible at once.
      setProgress(undefined);
    }
  };
  const isRunning = progress !== undefined;
  return (
    <div className="flex flex-col text-ui">
      <div className={`flex flex-col gap-4 px-5 pb-4 ${isRunning ? "opacity-50" : ""}`} inert={isRunning}>
        {document && (
          <RadioGroup.Group value={isWhole} onChange={setWhole} aria-label={translate("What")}>
            <RadioButton value={true} label={translate("All notes")} />
            <RadioButton
              value={false}
              label={translate("Only “{{title}}”", {
                title: RichTextStore.toString(document.key, { knowledgeBaseId, excludeImages: true }),
              })}
            />
          </RadioGroup.Group>
        )}
        <RadioGroup.Group
          value={formatterName}
          onChange={setFormatterName}
          aria-label={translate("Format")}
          className={document && "border-t pt-4"}
        >
          {Object.entries(exportFormats).map(([name, { label, hint }]) => (
            <RadioButton
              key={name}
              value={name as FormatterName}
              label={translate(label)}
              hint={translate(hint)}
              data-test={`export-${name}`}
            />
          ))}
        </RadioGroup.Group>
        {document && !isWhole && <PrivateNotesHint document={document} />}
      </div>
      <StickyFooter>
        {isRunning ? (
          <ProgressBar percentage={100 * progress} aria-label={translate("Export")} />
        ) : (
          <>
            <Button onClick={() => void closePopup(true, true)}>{translate("Cancel")}</Button>
            <Button kind="primary" data-test="export-start" onClick={() => void start()}>
              {translate("Export")}
            </Button>
          </>
        )}
      </StickyFooter>
    </div>
  );
}
