/*
 * Leads the user through the start of a term in one popup: a question, the names of new folders,
 * priorities for older ones, and a summary. SemesterPriorities holds the state of all steps, and
 * the smaller components get values and callbacks from it. Nothing is written until the button of
 * the third step hands names and statuses to applySemesterPriorityChanges, and the summary comes
 * only when that has succeeded. The older folders are searched from the moment the popup opens, so
 * the third step may still have to wait for them.
 */
import { type ReactElement, type ReactNode, useState } from "react";
import { captureException } from "#client/diagnostics/error_reporter.ts";
import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { DeckStatus } from "#client/records/deck_status.ts";
import { getInterfaceLocale, translate } from "#client/runtime/translate.ts";
import { ONE_DAY_MS } from "#client/runtime/values/durations.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { heavyWorkerFunctions } from "#client/storage/worker/heavy_worker_functions.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { Checkbox } from "#client/ui/controls/checkbox.tsx";
import { Select } from "#client/ui/controls/select.tsx";
import { Spinner } from "#client/ui/controls/spinner.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { useAsync, useAsyncAction } from "#client/ui/hooks/use_async.ts";
import { FolderOneIcon } from "#client/ui/icons/icons.ts";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { EXAM_POPUP } from "../exam_popup.ts";
import { applySemesterPriorityChanges, findOlderFolders } from "./semester_changes.ts";

/** At the start of a term: this term's folders are made, and those of the last one step back. */
export function openSemesterPrioritiesPopup(folders: readonly ZibObject[]): void {
  // Also the beginning of the second record's name, which ends in "WithCurrentlyStudyingFolders"
  // or "WithoutCurrentlyStudyingFolders". It is enough that one folder is Active.
  const opened = "BackToSchoolReprioritizationWidgetOpenedPopup";
  const isStudying = folders.some((folder) => folder.getDeckStatus() === DeckStatus.Active);
  void recordUsage(opened);
  void recordUsage(`${opened}${isStudying ? "With" : "Without"}CurrentlyStudyingFolders`);
  // Neither a click outside nor a close button is to cancel this, since the typed names live only
  // in the component's state. The buttons "Not now" and "Done" close it.
  setPopupContent(
    <SemesterPriorities folders={folders} />,
    {
      "aria-label": translate("Are you starting a new semester?"),
      size: "md",
      allowClickOutsideToCancel: false,
      allowCloseButtonToCancel: false,
    },
    EXAM_POPUP,
  );
}

/**
 * Names the same host that the popup was opened in, so both have to change together.
 */
const close = () => void closePopup(true, false, EXAM_POPUP);

function SemesterPriorities({ folders }: { folders: readonly ZibObject[] }): ReactElement {
  const [step, setStep] = useState<"question" | "newFolders" | "deprioritize" | "done">("question");
  // One empty row to begin with, so there is a field to type in.
  const [names, setNames] = useState([""]);
  // Holds only what the user picked, by folder id. A folder missing here has the default of
  // statusOf.
  const [chosen, setChosen] = useState<ReadonlyMap<string, DeckStatus>>(new Map());
  // Undefined until both the folders and their practice times are there. The times are asked for
  // second, as they need the folders that were found.
  const older = useAsync(async () => {
    const found = await findOlderFolders(folders);
    return { folders: found, times: await lastPracticeTimes(found) };
  }, [folders]);
  // Rows as typed become names to create: " Biology " and "" give just "Biology". The empty last
  // row therefore never becomes a folder.
  const newFolderNames = names.map((name) => name.trim()).filter(Boolean);
  // The list, the write and the summary all read the status from here, so they agree. Without a
  // choice a folder goes to Maintaining, which means that pressing the button at once changes each
  // folder in the list.
  const statusOf = (folder: ZibObject) => chosen.get(folder._id) ?? DeckStatus.Maintaining;
  const applying = useAsyncAction(async () => {
    // The folders are loaded by now, as the button that runs this is disabled until then. Folders
    // the user didn't touch are passed on too, with the default status.
    const statusChanges = older!.folders.map((folder) => ({ folder, status: statusOf(folder) }));
    try {
      await applySemesterPriorityChanges({ newFolderNames, statusChanges });
      setStep("done");
    } catch (error) {
      // The step stays as it is, so the names and choices are still there after a failure.
      captureException(error, { tags: { context: "semesterPriorities" } });
      toast.error(translate("The priorities could not be changed. Please try again."));
    }
  });
  if (step === "question") {
    return (
      <Step title={translate("Are you starting a new semester?")}>
        <WideButton isPrimary onClick={() => setStep("newFolders")}>
          {translate("Yes, Set Up New Folders")}
        </WideButton>
        <WideButton onClick={() => setStep("deprioritize")}>{translate("Only Clean Up Old Folders")}</WideButton>
        <Button kind="quiet" onClick={close}>
          {translate("Not now")}
        </Button>
      </Step>
    );
  }
  // Continue works without a name too: no folder is created then, and the older ones can still be
  // changed.
  if (step === "newFolders") {
    return (
      <Step
        title={translate("What will you study this semester?")}
        subtitle={translate("Each gets a folder that comes first in your practice.")}
      >
        <NewFolders names={names} onChange={setNames} />
        <WideButton isPrimary onClick={() => setStep("deprioritize")}>
          {translate("Continue")}
        </WideButton>
      </Step>
    );
  }
  // While the search runs, `older` is undefined and not an empty list, so a spinner shows instead
  // of the claim that there are no older folders. With an empty list the button still works, as
  // there may be new folders to create.
  if (step === "deprioritize") {
    return (
      <Step
        title={translate("Deprioritize older folders?")}
        subtitle={
          older?.folders.length === 0
            ? translate("None of your folders is from an earlier semester.")
            : translate("Their cards come when those you are studying are done, or not at all.")
        }
      >
        {older ? (
          <ul className="flex max-h-[50vh] w-full flex-col overflow-y-auto">
            {older.folders.map((folder) => (
              <OlderFolder
                key={folder._id}
                folder={folder}
                practisedAt={older.times?.[folder._id]}
                areTimesKnown={!!older.times}
                status={statusOf(folder)}
                onChoose={(status) => setChosen(new Map(chosen).set(folder._id, status))}
              />
            ))}
          </ul>
        ) : (
          <Spinner size={20} />
        )}
        <WideButton isPrimary disabled={!older} isLoading={applying.isLoading} onClick={() => void applying.run()}>
          {translate("Change Priorities")}
        </WideButton>
      </Step>
    );
  }
  // Shown after success only. It lists the same names and statuses that were handed over,
  // including folders whose status was left at Active.
  return (
    <Step
      title={translate("You're all set!")}
      subtitle={translate("You can always adjust a folder's priority from its ... menu on Flashcards Home.")}
    >
      <ul className="w-full text-ui">
        {newFolderNames.map((name) => (
          <SummaryLine key={name} name={name} status={DeckStatus.Active} isNew />
        ))}
        {older?.folders.map((folder) => (
          <SummaryLine key={folder._id} name={folder.getKeyAsString()} status={statusOf(folder)} />
        ))}
      </ul>
      <WideButton isPrimary onClick={close}>
        {translate("Done")}
      </WideButton>
    </Step>
  );
}

/** In milliseconds. Nothing when they could not be found: the user can go on without them. */
async function lastPracticeTimes(folders: readonly ZibObject[]): Promise<Record<string, number> | undefined> {
  // There is no first folder to take the owner from, and no times are missing: an empty record
  // says that they are known.
  if (folders.length === 0) return {};
  try {
    const ids = folders.map(({ _id }) => _id);
    return (await heavyWorkerFunctions.getSemesterFolderLastPracticedAt(folders[0]!.owner, ids)) as Record<
      string,
      number
    >;
  } catch (error) {
    // Reported but not thrown on, because a failure here would otherwise leave the whole list of
    // older folders without a result.
    captureException(error);
    return undefined;
  }
}

function Step({ children, subtitle, title }: { title: string; subtitle?: string; children: ReactNode }): ReactElement {
  return (
    <section className="flex flex-col items-center gap-3 py-4 text-center">
      <h1 className="text-balance font-semibold text-xl">{title}</h1>
      {subtitle && <p className="mb-2 max-w-[420px] text-balance zq-clr-content-secondary">{subtitle}</p>}
      {children}
    </section>
  );
}

interface WideButtonProps {
  isPrimary?: boolean;
  disabled?: boolean;
  isLoading?: boolean;
  onClick(): void;
  children: ReactNode;
}

/**
 * The other props are spread last and go to Button as they are. `isPrimary` is taken out, since it
 * is only translated into `kind`.
 */
function WideButton({ isPrimary, ...props }: WideButtonProps): ReactElement {
  return <Button size="large" className="mt-1 w-full" kind={isPrimary ? "primary" : undefined} {...props} />;
}

/** Enter begins the next one. The last one, which may be empty, stays. */
function NewFolders({ names, onChange }: { names: string[]; onChange(names: string[]): void }): ReactElement {
  return (
    <ul className="w-full">
      {names.map((name, index) => {
        // The box is ticked for a row with a name, and unticking it removes the row. An only row
        // stays even when it has a name, so the list never becomes empty this way.
        const canBeDropped = names.length > 1 && name.trim() !== "";
        // With one text it replaces the row, with none it removes it. From ["Biology", "Law", ""],
        // replace() in the second row gives ["Biology", ""]. toSpliced copies, so the array held
        // as state isn't changed in place.
        const replace = (...next: string[]) => onChange(names.toSpliced(index, 1, ...next));
        return (
          // biome-ignore lint/suspicious/noArrayIndexKey: a name changes with each letter
          <li key={index} className="flex items-center gap-2.5 border-b py-1.5">
            <Checkbox
              aria-label={translate("Create {{name}}", { name })}
              checked={canBeDropped}
              disabled={!canBeDropped}
              onChange={() => replace()}
            />
            <FolderToCome />
            <TextField
              autoFocus={index === names.length - 1}
              aria-label={translate("Name of the folder")}
              placeholder={translate("Organic chemistry")}
              className="border-0! shadow-none!"
              value={name}
              onChange={(text) => replace(text)}
              onKeyDown={(event) => {
                // An empty row doesn't bring forth another one.
                if (event.key !== "Enter" || name.trim() === "") return;
                event.preventDefault();
                // In an earlier row Enter adds nothing. The added row is the last one, so its
                // field is the one that gets autoFocus.
                if (index === names.length - 1) onChange([...names, ""]);
              }}
            />
          </li>
        );
      })}
    </ul>
  );
}

/** It does not exist yet. */
function FolderToCome(): ReactElement {
  return (
    <svg width="20" height="20" viewBox="0 0 20 20" aria-hidden="true" className="shrink-0 zq-clr-content-secondary">
      <path
        d="M2.5 5.5a1.5 1.5 0 0 1 1.5-1.5h3.4l1.8 2H16a1.5 1.5 0 0 1 1.5 1.5v7A1.5 1.5 0 0 1 16 16H4a1.5 1.5 0 0 1-1.5-1.5z"
        fill="currentColor"
        fillOpacity=".12"
        stroke="currentColor"
        strokeWidth="1.4"
        strokeDasharray="2.5 1.75"
        strokeLinejoin="round"
      />
    </svg>
  );
}

/**
 * A function and not a constant, so the labels are translated when they are shown. A status
 * without an entry here isn't offered in the list of choices and has no label in the summary.
 */
const statusNames = (): Partial<Record<DeckStatus, string>> => ({
  [DeckStatus.Active]: translate("Currently Studying"),
  [DeckStatus.Maintaining]: translate("Maintaining"),
  [DeckStatus.Paused]: translate("Paused"),
  [DeckStatus.NoPriority]: translate("No Priority"),
});

interface OlderFolderProps {
  folder: ZibObject;
  practisedAt?: number;
  areTimesKnown: boolean;
  status: DeckStatus;
  onChoose(status: DeckStatus): void;
}

/**
 * One row with the folder, its last practice and a choice of priority. It keeps no state: a choice
 * goes up through onChoose and comes back as `status`.
 */
function OlderFolder({ areTimesKnown, folder, onChoose, practisedAt, status }: OlderFolderProps): ReactElement {
  const name = titleOrUntitled(folder);
  // Object.entries types the keys as plain strings, hence the cast.
  const options = Object.entries(statusNames()).map(([value, label]) => ({ value: value as DeckStatus, label }));
  // A missing time has two meanings: "never" if the times were loaded, "unknown" if loading them
  // failed. `areTimesKnown` tells them apart.
  const time = practisedAt ? ago(practisedAt) : areTimesKnown ? translate("never") : translate("unknown");
  return (
    <li className="flex items-center gap-3 border-b py-2 text-start text-ui">
      <FolderOneIcon size={16} className="shrink-0 zq-clr-content-secondary" />
      <span className="min-w-0 flex-1">
        <span className="block truncate font-medium">{name}</span>
        <span className="block text-sm zq-clr-content-tertiary">{translate("Last practiced: {{time}}", { time })}</span>
      </span>
      <Select
        aria-label={translate("Priority of {{name}}", { name })}
        {...{ options, value: status }}
        onChange={onChoose}
      />
    </li>
  );
}

function ago(time: number): string {
  // Negative for the past, as RelativeTimeFormat expects. 45 days ago gives -45 and is told in
  // days, while 90 days ago gives -90, which becomes -3 months. The change to months comes at
  // exactly -60, told as 2 months. With numeric "auto", English says "yesterday" for -1.
  const days = Math.round((time - currentTimeMs()) / ONE_DAY_MS);
  const format = new Intl.RelativeTimeFormat(getInterfaceLocale(), { numeric: "auto" });
  return days > -60 ? format.format(days, "day") : format.format(Math.round(days / 30), "month");
}

/**
 * A new folder has the dashed icon here as well, as it had while it was being named.
 */
function SummaryLine({ isNew, name, status }: { name: string; status: DeckStatus; isNew?: boolean }): ReactElement {
  return (
    <li className="flex items-center gap-2.5 border-b py-2">
      {isNew ? <FolderToCome /> : <FolderOneIcon size={16} className="mx-0.5 shrink-0 zq-clr-content-secondary" />}
      <span className="min-w-0 flex-1 truncate text-start font-medium">{name}</span>
      <span className="zq-clr-content-tertiary">{statusNames()[status]}</span>
    </li>
  );
}
