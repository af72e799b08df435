/*
 * Lets somebody choose the PDF that belongs to a recorded lecture. The popup lists files found
 * near the recording, has a model compare the chosen one with the outline, and links the two only
 * if they match. Otherwise it stays open with a message, and another can be tried.
 */
import { type ReactElement, useState } from "react";
import { getStandardAiErrorMessage, silentAiErrors, toAiCallError } from "#client/ai_calls/calls/ai_call_error.ts";
import { runAIPromptCallAsync } from "#client/ai_calls/calls/prompt_runner.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { translate } from "#client/runtime/translate.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { FileIcon } from "#client/ui/icons/icons.ts";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { pdfWords } from "../needs.ts";
import { notesOf } from "../recording/open_recording.ts";
import { aboutRecording } from "../recording/private_recordings.ts";

const { UploadedFile } = BuiltInPowerupCode;

interface LinkPdfProps {
  recording: ZibObject;
  outline: string;
}

/** Finds out whether a PDF has the slides of the lecture. It then plays the recording over its pages. */
export function openLinkPdfPopup(props: LinkPdfProps): void {
  setPopupContent(<LinkPdf {...props} />, { title: translate("Which slides were shown?"), size: "sm" });
}

function LinkPdf({ recording, outline }: LinkPdfProps): ReactElement {
  const [linkingId, setLinkingId] = useState<string>();
  const [problem, setProblem] = useState<string>();
  const pdfs = useAsync(() => pdfsNear(recording), [recording]);
  const link = async (pdf: ZibObject) => {
    // One at a time: while a PDF is being compared, a click on another does nothing.
    if (linkingId) return;
    setLinkingId(pdf._id);
    setProblem(undefined);
    try {
      if (await linkIfMatching(recording, pdf, outline)) await closePopup(false);
      else setProblem(translate("The lecture was not about this PDF."));
    } catch (error) {
      console.error("Failed to link PDF to recording:", error);
      setProblem(getStandardAiErrorMessage(toAiCallError(error)));
    }
    // Also reached after a failure or a mismatch, or else no further PDF could be tried.
    setLinkingId(undefined);
  };
  // Nothing yet means that the search is still running. An empty list is a result, and gets its
  // own message below.
  if (!pdfs) return <CenteredSpinner />;
  return (
    <div className="flex flex-col gap-1 text-ui">
      {pdfs.length === 0 && (
        <p className="zq-clr-content-secondary">
          {translate("There is no PDF beside your notes. Add one to them as a source first.")}
        </p>
      )}
      {pdfs.map((pdf) => (
        <Button
          key={pdf._id}
          kind="quiet"
          className="justify-start!"
          startEnhancer={FileIcon}
          isLoading={linkingId === pdf._id}
          onClick={() => void link(pdf)}
        >
          <span className="truncate">{pdf.getKeyAsString()}</span>
        </Button>
      ))}
      {problem && (
        <p role="alert" className="mt-2 zq-clr-content-danger">
          {problem}
        </p>
      )}
    </div>
  );
}

/** Among the sources of its notes, and in the same folder as they. */
async function pdfsNear(recording: ZibObject): Promise<ZibObject[]> {
  const documents = await recording.documentsThisIsASourceOfAsync();
  // For the recording and each document that it is a source of, this gathers the sources and
  // whatever has the same parent. Where there is no parent, the sources alone count.
  const near = await Promise.all(
    [recording, ...documents].map(async (each) => [
      ...(await each.getSourcesAsync()),
      ...((await (await each.parentZibAsync())?.childrenZibAsync()) ?? []),
    ]),
  );
  // A file can be both a source and a neighbour, or near several documents. Keeping one for each
  // id lists it once.
  const byId = new Map(near.flat().map((zib) => [zib._id, zib]));
  return [...byId.values()].filter((zib) => zib.hasPowerup(UploadedFile));
}

/**
 * Gives false, with nothing written, when the model sees no match. Errors go up to `link`, which
 * shows them.
 */
async function linkIfMatching(recording: ZibObject, pdf: ZibObject, outline: string): Promise<boolean> {
  const { output } = await runAIPromptCallAsync({
    promptName: "audio_transcript_map_bullets_to_pdf_pages",
    promptVersion: 1,
    args: { outline, pdfPagesText: (await pdfWords().read?.(pdf)) ?? "" },
    about: [pdf, ...(await aboutRecording(recording))],
    errorHandlers: silentAiErrors,
  });
  // Blanks around the answer don't matter, but it must be this one word: "MATCHING pages 1-3"
  // would count as no match.
  if (output.trim() !== "MATCHING") return false;
  const notes = await notesOf(recording);
  await writeGuarantee("linkPdfToRecording", async () => {
    const { LinkedAudioRecordingId } = PowerupSlotCodes.UploadedFile;
    await pdf.setPowerupPropertyAsEnum(UploadedFile, LinkedAudioRecordingId, recording._id);
    // Without notes the PDF is still linked to the recording, but is added to nothing as a source.
    await notes?.addSource(pdf);
  });
  return true;
}
