/*
 * Answers two requests of the shell: the state of the practice reminders, and storing a quick
 * note. Both wait for what they need from the account before they act.
 */
import { pasteInsertText } from "#client/editor/outline/pasting/paste_into_zib.ts";
import { getTodaysDocument } from "#client/model/daily/daily_documents.ts";
import { createChildZib } from "#client/model/zib/new_zib.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { shouldShowStudyReminder, studyReminders } from "#client/settings/study_reminders.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { runJob } from "#client/storage/jobs/run_job.ts";
import { openDocument } from "#client/window/documents/open_document.ts";
import { phoneShell } from "./shell.ts";
import { waitUntilSettingsAreLoaded } from "./today_data.ts";

export async function getPracticeReminderSettings() {
  await waitUntilSettingsAreLoaded();
  const { receive } = await phoneShell().pushNotifications.check();
  // A single snapshot, which subscribes no surrounding computation. Reminding is offered if either
  // reason holds: with a permission of "denied" it is true, whatever shouldShowStudyReminder says.
  return Tracker.nonreactive(() => ({
    shouldShowRemindMe: shouldShowStudyReminder() || receive !== "granted",
    dailyPracticeNotificationHour: studyReminders.hour.get(),
    enableDailyPracticeNotifications: studyReminders.isOn.get(),
    notificationPermissionStatus: receive,
  }));
}

/** A thought that was taken down on a screen of the phone. Without a target it goes to the page of the day. */
export async function quickCaptureToTarget(targetId: string | null, text?: string): Promise<void> {
  const target = targetId && (await getZibCollection(currentKnowledgeBaseId()).findOneAsync(targetId));
  // Checked before the job starts, so a note for a deleted target fails with this code and doesn't
  // land on the page of the day.
  if (targetId && !target) throw new Error("QUICK_ADD_TARGET_DELETED");
  await runJob("Native", "quickCaptureToTarget", async () => {
    const place = target || (await getTodaysDocument());
    if (!place) throw new Error("Failed to get or create daily note");
    openDocument(place);
    // Missing or empty text still leaves a trace: a new empty child to write in.
    if (text) await pasteInsertText(text, place, { readsDates: true });
    else await createChildZib(place);
  });
}
