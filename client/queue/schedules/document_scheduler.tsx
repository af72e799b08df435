/*
 * Shows a popup in which a document can get a scheduler of its own, be renamed in that respect and
 * have its parameters edited. The document stores just the scheduler's id, and the popup reads the
 * record behind it reactively, so the controls follow what is stored. Switching on writes an id
 * into the document and switching off writes null. The name is held as a local draft until it is
 * saved, whereas the editor's changes go straight to the record.
 */
import { type ReactElement, useRef, useState } from "react";
import { SpacedRepetitionSchedulerCollection } from "#client/cards/schedulers/scheduler_collection.ts";
import { captureException } from "#client/diagnostics/error_reporter.ts";
import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { type SchedulerConfig, schedulerConfigKeys } from "#client/records/scheduler_fields.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { SettingRow } from "#client/ui/controls/setting_row.tsx";
import { Switch } from "#client/ui/controls/switch.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { useUnwrittenWork } from "#client/ui/hooks/use_unwritten_work.ts";
import { closePopup, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { SchedulerEditor } from "./scheduler_editor.tsx";

const { SPACED_REPETITION_SCHEDULER } = ZibFieldKeys;

/** The cards of a document, and of what is in it, can come back by rules of their own. */
export function openDocumentScheduler(document: ZibObject): void {
  setPopupContent(<DocumentScheduler document={document} />, {
    title: translate("When cards of {{name}} come back", { name: titleOrUntitled(document) }),
    size: "content",
    width: 760,
    allowClickOutsideToCancel: true,
    allowCloseButtonToCancel: true,
  });
}

function DocumentScheduler({ document }: { document: ZibObject }): ReactElement {
  const { owner } = document;
  // Undefined when the document has no scheduler id. The switch then shows off, and the name field
  // and editor are not rendered.
  const own = useReactive(
    () => {
      // Falls back to the document passed in when reactOnUpdates returns nothing.
      const id = (document.reactOnUpdates() ?? document)[SPACED_REPETITION_SCHEDULER];
      return id ? SpacedRepetitionSchedulerCollection(owner).findOneAsyncReactive(id) : undefined;
    },
    [document],
    "schedulerOfDocument",
  );
  /** While it is being written. */
  const [name, setName] = useState<string>();
  // An undefined name means that there is no draft. "  Hard words " is stored as "Hard words",
  // while a blank or unchanged name writes nothing and the field returns to the stored one. The
  // draft is cleared after the update, so the old name does not flash up in between.
  const saveName = async () => {
    if (name?.trim() && name.trim() !== own?.name) await own?.update({ name: name.trim() });
    setName(undefined);
  };
  // Registers the draft as unwritten work for as long as it exists, with saveName as the way to
  // write it.
  useUnwrittenWork(() => name !== undefined, saveName);
  /** Who switches it off and on again wants its parameters back. Some took minutes to find. */
  const before = useRef<string>(undefined);
  const choose = async (hasOwn: boolean) => {
    try {
      // The id must be remembered before the update below sets the field to null. The scheduler
      // record itself is not deleted here.
      if (!hasOwn) before.current = own?._id;
      // A remembered id is used again, and a copy is inserted just when there is none. The ref
      // lives as long as the popup's component, so a newly opened popup remembers nothing.
      const scheduler = async () => before.current ?? copyOf(await document.getSpacedRepetitionScheduler(), document);
      const chosen = hasOwn ? await scheduler() : null;
      await document.update({ [SPACED_REPETITION_SCHEDULER]: chosen });
    } catch (error) {
      // After a failure the switch still shows the stored state, because it is drawn from own and
      // not from the click.
      captureException(error);
      toast.error(translate("The scheduler could not be changed."));
    }
  };
  return (
    <>
      <div className="rounded-md border">
        <SettingRow
          title={translate("A scheduler of its own")}
          hint={translate("Without it, its cards come back like those around it.")}
          control={(titleId) => (
            <Switch aria-labelledby={titleId} checked={!!own} onChange={(isOn) => void choose(isOn)} />
          )}
        />
        {own && (
          <>
            <SettingRow
              title={translate("Name")}
              hint={translate("It stands with each card that comes back by it.")}
              control={(titleId) => (
                <TextField
                  key={own._id}
                  className="w-64"
                  aria-labelledby={titleId}
                  value={name ?? own.name ?? ""}
                  onChange={setName}
                  onBlur={() => void saveName()}
                />
              )}
            />
            <SchedulerEditor
              owner={owner}
              scheduler={{ ...own }}
              write={(change) => own.update(change)}
              documentId={document._id}
            />
          </>
        )}
      </div>
      <div className="mt-4 flex justify-end">
        <Button kind="primary" onClick={() => void closePopup()}>
          {translate("Done")}
        </Button>
      </div>
    </>
  );
}

/** It begins with what has applied so far. */
async function copyOf(scheduler: SchedulerConfig, document: ZibObject): Promise<string> {
  // Copies the configuration keys alone, so the source's id stays behind. Unset values become
  // null.
  const config = Object.fromEntries(schedulerConfigKeys.map((key) => [key, scheduler[key] ?? null]));
  // Name and creation time come after the spread, so they would win over equal keys in the
  // configuration.
  const copy = { ...config, name: document.getKeyAsString(), createdAt: currentTimeMs() };
  return (await SpacedRepetitionSchedulerCollection(document.owner).insert(copy))._id;
}
