/*
 * Draws the button that opens the schedule upload of a course, and loads the code of that upload
 * only at the click.
 */
import type { ReactElement } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { isAiTutorEnabled } from "#client/settings/ai_features.ts";
import { trackClick } from "#client/settings/usage/click_counts.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";

/** Nothing where no schedule can be read. */
export function ImportScheduleButton({ course }: { course: ZibObject }): ReactElement | null {
  // Read reactively, so the button comes and goes with the AI setting while the page is open.
  const canRead = useReactive(isAiTutorEnabled, [], "ImportScheduleButton");
  if (!canRead) return null;
  // Only defined here; `trackClick` receives it as the action of the click.
  const open = async () => (await import("../import/schedule_upload.tsx")).openCourseScheduleUpload(course);
  return (
    <Button onClick={trackClick("schedule", "NextCourseSchedule", "Course Schedule Import", open)}>
      {translate("Import schedule")}
    </Button>
  );
}
