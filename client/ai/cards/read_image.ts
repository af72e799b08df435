import { silentAiErrors } from "#client/ai_calls/calls/ai_call_error.ts";
import { type PromptCall, runAIPromptCallWithFallback } from "#client/ai_calls/calls/prompt_runner.ts";
import { addressOfImageForAi, type ImageForAi } from "#client/ai_calls/calls/sent_files.ts";
import { extractTaggedSections } from "#client/ai_calls/replies/tagged_sections.ts";

type ReadCall = Pick<PromptCall, "about" | "signal" | "errorHandlers">;

/** What stands in a picture of a note, as HTML. Nothing when it has no text. `onText` gets it as it comes. */
export async function convertImageToText(
  image: ImageForAi,
  call: ReadCall,
  onText?: (html: string) => void,
): Promise<string | undefined> {
  const address = await addressOfImageForAi(image, call.about, call.signal);
  if (!address) throw new Error("The server cannot see this picture.");
  const { output, wasCut } = await runAIPromptCallWithFallback({
    ...{ errorHandlers: silentAiErrors, ...call },
    ...{ promptName: "convert_image_to_text", promptVersion: 3, args: { url: address }, aiArea: "Image" },
    onMessage: onText && (({ output }) => onText(parseCleanTranscription(output) ?? "")),
  });
  // It may take the place of the picture.
  if (wasCut) throw new Error("Only a part of the text has come.");
  if (["", "NONE"].includes(output.trim())) return undefined;
  // Models leave a blank line after each line.
  return parseCleanTranscription(output)?.replace(/<br\/>\n?<br\/>/g, "<br/>");
}

function parseCleanTranscription(output: string): string | undefined {
  return extractTaggedSections(output, ["CLEAN_TRANSCRIPTION"]).CLEAN_TRANSCRIPTION?.trim() || undefined;
}
