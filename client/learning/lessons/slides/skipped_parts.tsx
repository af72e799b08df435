/*
 * Lists the slides given to it as checkboxes in a dialog and hands back the keys of the ticked
 * ones. The ticks live only in this component until "Done" passes them on; "Cancel" and closing
 * the dialog drop them. What restoring means is left to the caller.
 */
import { type ReactElement, useState } from "react";
import type { LessonSlide } from "#client/records/lessons/lesson.ts";
import { getLessonSlideKey } from "#client/records/lessons/slide_keys.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { Checkbox } from "#client/ui/controls/checkbox.tsx";
import { plainTextOf } from "#client/ui/markdown/spoken_text.tsx";
import { Dialog } from "#client/ui/popups/dialog.tsx";

/** Everything that the student has left out, to take up some of it again. */
export function SkippedParts({
  slides,
  onRestore,
  onClose,
}: {
  slides: readonly LessonSlide[];
  onRestore(slideKeys: readonly string[]): void;
  onClose(): void;
}): ReactElement {
  // Holds slide keys in the order of ticking, not of the slides. Ticking B and then A gives [B,
  // A]; unticking B leaves [A].
  const [chosen, setChosen] = useState<readonly string[]>([]);
  return (
    <Dialog
      size="sm"
      title={translate("Skipped parts")}
      onClose={onClose}
      footer={
        <>
          <Button onClick={onClose}>{translate("Cancel")}</Button>
          <Button
            kind="primary"
            onClick={() => {
              // Runs with an empty list too when nothing is ticked, so the caller's handler has to
              // accept that. The dialog closes right after, without waiting for a result.
              onRestore(chosen);
              onClose();
            }}
          >
            {translate("Done")}
          </Button>
        </>
      }
    >
      <p className="mb-3 text-ui zq-clr-content-secondary">
        {translate("You have left these out. Tick one to add it back to this lesson.")}
      </p>
      <ul className="flex flex-col gap-2">
        {slides.map((slide) => {
          const key = getLessonSlideKey(slide);
          return (
            <li key={key}>
              <Checkbox
                label={plainTextOf(slide.title, true)}
                checked={chosen.includes(key)}
                onChange={(isWanted) => setChosen(isWanted ? [...chosen, key] : chosen.filter((each) => each !== key))}
              />
            </li>
          );
        })}
      </ul>
    </Dialog>
  );
}
