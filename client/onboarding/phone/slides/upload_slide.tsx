/*
 * Takes a PDF from the user and makes the first source from it while the onboarding goes on. A
 * file passes through validation, then through the making of the source, and both steps turn an
 * exception into a toast and undefined. The promise of the id goes into the shared selection state
 * before the work is done, and the local state only decides what the slide shows.
 */
import { type ReactElement, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { messageOf } from "#client/runtime/values/message_of.ts";
import { FileDrop } from "#client/ui/controls/file_drop.tsx";
import { Spinner } from "#client/ui/controls/spinner.tsx";
import { TextDocumentIcon } from "#client/ui/icons/icons.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { makeFirstSource, validateOnboardingPdf } from "../../first_pdf.ts";
import { useOnboardingStep } from "../onboarding_step.ts";
import { GradientCheck } from "../pictures/notes_pictures.tsx";
import { Badge, Paper } from "../pictures/sketch_parts.tsx";
import { OnboardingSlideText, OnboardingSlideTitle } from "./slide_parts.tsx";

/** What is given here stands open once the last page is left. */
export function UploadPdfSlide(): ReactElement {
  const { isPreview, updateSelectionState } = useOnboardingStep();
  // Three looks in two fields: no name shows the file drop, a name alone the spinner, a name with
  // isMade the check mark.
  const [{ isMade, name }, setState] = useState({ name: "", isMade: false });
  const take = async (files: readonly File[]) => {
    // A preview ignores the files before they are even validated, so it shows no toast either.
    const file = isPreview ? undefined : onlyPdf(files);
    if (!file) return;
    setState({ name: file.name, isMade: false });
    const uploadedPdfZibId = makeSource(file);
    // The promise itself is handed over, not awaited, so others can wait for it later. They must
    // expect undefined, which is how a failure arrives.
    updateSelectionState({ uploadedPdfZibId });
    // After a failure the name is cleared, which brings the file drop back for another try.
    setState((await uploadedPdfZibId) ? { name: file.name, isMade: true } : { name: "", isMade: false });
  };
  return (
    <div className="flex flex-col gap-3">
      <OnboardingSlideTitle text="Bring <bold>your first PDF</bold>" />
      <OnboardingSlideText>
        {translate("A chapter, a script, the slides of last week. It waits for you behind the last page.")}
      </OnboardingSlideText>
      <div className="mt-5 flex flex-col gap-4 [&>button]:h-52">
        {name ? (
          <Paper className="flex flex-col items-center gap-5 px-5 py-10">
            {isMade ? <GradientCheck /> : <Spinner size={40} className="my-3" />}
            <span className="flex max-w-full items-center gap-3 font-medium text-md">
              <Badge icon={TextDocumentIcon} hue="red" />
              <span className="truncate">{name}</span>
            </span>
          </Paper>
        ) : (
          <FileDrop accept=".pdf" data-test="onboarding-pdf" onFiles={(files) => void take(files)}>
            {translate("Choose a PDF")}
          </FileDrop>
        )}
      </div>
    </div>
  );
}

/** Says what is wrong with anything else. */
function onlyPdf(files: readonly File[]): File | undefined {
  try {
    return validateOnboardingPdf(files);
  } catch (error) {
    toast.error(messageOf(error));
  }
}

async function makeSource(file: File): Promise<string | undefined> {
  try {
    // The await has to stand inside the try: a rejection of makeFirstSource then ends in the toast
    // below.
    return (await makeFirstSource(file))._id;
  } catch (error) {
    toast.error(messageOf(error));
  }
}
