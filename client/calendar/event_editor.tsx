/*
 * Holds the popups in which events are added, and events, lectures and to-dos are changed or
 * deleted. NewEvent and EventEditor each own a set of fields and share EventForm, which checks
 * them, calls onSave and then closes the popup. A new event is created from the fields, while an
 * existing one is compared with the fields as they were at opening, and that comparison decides
 * what is written. For repeated events the pressed day divides what has been from what is to come.
 * Notes below an event are written by their own outline, so cached text is flushed before saving
 * or deleting.
 */
import { dequal } from "dequal";
import {
  type FormEvent,
  type KeyboardEvent,
  type ReactElement,
  type ReactNode,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import type { LineEditor } from "#client/editor/line/line_editor.ts";
import { RichTextEditor3 } from "#client/editor/line/rich_text_editor3.tsx";
import { flushAllTextCaches } from "#client/editor/line/zib_text_cache.ts";
import { type MountedOutline, mountOutline } from "#client/editor/outline/mount_outline.ts";
import { numLinesBelow } from "#client/editor/outline/notes/removal_question.ts";
import { getZibNotes } from "#client/editor/outline/notes/zib_notes.ts";
import { createCalendarEvent, hasEventBegunBefore, setCalendarEventDay } from "#client/model/daily/calendar_events.ts";
import { dayTitle } from "#client/model/daily/day_title.ts";
import {
  hasNotesOfPastEvent,
  isMoreThanDay,
  keepEventBefore,
  leaveOutDay,
  moveOneOfEvent,
} from "#client/model/daily/past_events.ts";
import { addDays, parseDayText, toDayText } from "#client/model/todos/calendar_days.ts";
import {
  formatRecurrenceRule,
  parseRecurrence,
  parseRecurrenceRule,
  type Recurrence,
  ruleFrom,
} from "#client/model/todos/recurrence.ts";
import { setTaskDueDate, setTaskPriority, type TaskPriority, taskOfZib } from "#client/model/todos/tasks.ts";
import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { truncateTitle } from "#client/runtime/values/texts.ts";
import { getDateFormat } from "#client/settings/date_format.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { Select } from "#client/ui/controls/select.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { FocusContext } from "#client/ui/focus/focus_id.ts";
import { FocusManager } from "#client/ui/focus/focus_manager.ts";
import { isTypedSign } from "#client/ui/focus/key_letter.ts";
import { useKeptFields } from "#client/ui/hooks/use_kept_draft.ts";
import { useToday } from "#client/ui/hooks/use_today.ts";
import { DateField } from "#client/ui/pickers/date_field.tsx";
import { TimeField } from "#client/ui/pickers/time_field.tsx";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { closePopup, setCloseQuestion, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { removeWithNotice } from "#client/ui/popups/removal_notice.ts";
import { toast } from "#client/ui/popups/toast.ts";
import type { CalendarItem } from "./calendar_items.ts";
import { minutesOf, movedEnd, timeOfMinutes } from "./day_layout.ts";
import { calendarTools } from "./needs.ts";
import { TaskPriorityField } from "./task_priority.tsx";

const { Calendar } = BuiltInPowerupCode;
const slots = PowerupSlotCodes.Calendar;
const AN_HOUR = 60;

interface EventFields {
  /** The title of one that is there already, with its references, pictures and clozes. */
  key?: RichText;
  /**
   * "YYYY-MM-DD". Days are compared as text, which gives their order in time.
   */
  day: string;
  /**
   * "HH:mm", or "" for the whole day. Fields have "" where items and stored properties have
   * undefined.
   */
  startTime: string;
  /**
   * One earlier than the start lies on the next day.
   */
  endTime: string;
  recurrence: Recurrence;
  /** The last day on which it may repeat, if it has one. */
  until: string;
  /** Of a to-do. */
  priority?: TaskPriority;
}

interface NewEventProps {
  day: string;
  time?: string;
  course?: ZibObject;
  onAdded?(day: string): void;
}

export function openNewEvent(place: NewEventProps): void {
  setPopupContent(<NewEvent {...place} />, { title: translate("New event"), size: "sm" });
}

/** What was typed and not added yet stands there again. Day and times only where it began at the same ones: else somebody has chosen others. */
function NewEvent({ course, day, onAdded, time }: NewEventProps): ReactElement {
  const startTime = time ?? "";
  // An hour after the start, but within the day: 23:30 would give 1410 + 60 = 1470 minutes,
  // written as "24:30", and is held at 1439, which is 23:59.
  const endTime = time ? timeOfMinutes(Math.min(minutesOf(time) + AN_HOUR, 24 * AN_HOUR - 1)) : "";
  const given = { title: "", day, startTime, endTime, recurrence: "None" as Recurrence, until: "" };
  // The key is "event", followed by the id of the course if there is one, so each course has its
  // own draft beside the general one.
  const kept = useKeptFields(["event", course?._id].filter(Boolean).join("."), { ...given, begunAt: "" });
  // The place that was pressed, not what the fields say later. Who moved the draft to another day
  // and comes back through the same place finds that other day again.
  const begunAt = `${day} ${startTime}`;
  // One that was given up before it had a name is nothing to go on with.
  const [isNew, setNew] = useState(() => kept.fields.title.trim() === "");
  const isHere = !kept.fields.begunAt || kept.fields.begunAt === begunAt;
  const fields = isNew ? given : isHere ? kept.fields : { ...kept.fields, day, startTime, endTime };
  // Writes all fields and not just the changed one, because from here on the kept ones replace
  // `given`.
  const set = (changed: Partial<typeof given>) => {
    kept.set({ ...fields, ...changed, begunAt });
    setNew(false);
  };
  // The title comes from the draft, since EventFields knows it as rich text alone. The repetition
  // is no part of creating and is written to the finished event, under the same write guarantee.
  const add = async (chosen: EventFields) => {
    await writeGuarantee("createCalendarEvent", async () => {
      const event = await createCalendarEvent({
        title: fields.title.trim(),
        date: chosen.day,
        time: chosen.startTime || undefined,
        endTime: chosen.endTime || undefined,
        parent: course,
        owner: course?.owner,
      });
      await setRecurrence(event, chosen);
    });
    // Reached once everything is written. After a failure the draft is still there, and the form
    // shows the error.
    kept.forget();
    onAdded?.(chosen.day);
  };
  const title = (
    <TextField label={translate("Title")} value={fields.title} onChange={(typed) => set({ title: typed })} autoFocus />
  );
  const hasTitle = fields.title.trim() !== "";
  return <EventForm title={title} hasTitle={hasTitle} fields={fields} begins={fields.day} set={set} onSave={add} />;
}

/** Of an event, a lecture or a to-do. */
export function openEventEditor(item: CalendarItem): void {
  const { kind, startTime = "", endTime = "", zib } = item;
  const isTask = kind === "task";
  const recurrence = parseRecurrence(zib.getPowerupProperty(Calendar, slots.Recurrence));
  // The start of the whole series, which may lie long before the pressed day. The form needs it to
  // judge the last day.
  const first = isTask ? item.day : (zib.getPowerupProperty(Calendar, slots.StartDate) ?? item.day);
  // Courses and exams go by the first day of a lecture. A repeated one is changed as a whole.
  const day = kind === "lecture" ? first : item.day;
  const priority = isTask ? taskOfZib(zib).priority : undefined;
  const until = zib.getPowerupProperty(Calendar, slots.EndDate) ?? "";
  const key = zib.key ?? [];
  // Stays unchanged while the popup is open, and is the `before` of each later comparison.
  const fields: EventFields = { key, day, startTime, endTime, recurrence, until, priority };
  const editor = <EventEditor given={fields} item={item} first={first} />;
  setPopupContent(editor, { title: nameOfKind(kind), size: "sm" });
}

function nameOfKind(kind: CalendarItem["kind"]): string {
  if (kind === "lecture") return translate("Lecture");
  return kind === "task" ? translate("To-do") : translate("Event");
}

/** What is saved of a repeated event holds from the pressed day on: what has been stays as it was. */
async function saveEvent(item: CalendarItem, before: EventFields, next: EventFields): Promise<void> {
  const { kind, zib } = item;
  // What was typed last below it counts for both parts.
  await flushAllTextCaches();
  await writeGuarantee("saveCalendarEvent", async () => {
    // A to-do has no repetition here: title, priority and due date are all that is written, and
    // the first two only if they differ.
    if (kind === "task") {
      await setTitle(zib, before, next);
      if (next.priority !== before.priority) await setTaskPriority(zib, next.priority);
      return setTaskDueDate(zib, { date: parseDayText(next.day)!, time: next.startTime || undefined });
    }
    // An event that begins to repeat, or goes on repeating, takes the other way.
    const isToRepeatNoMore = before.recurrence !== "None" && next.recurrence === "None";
    return isToRepeatNoMore ? repeatNoMore(item, before, next) : changeFromHere(item, before, next);
  });
  // The notice is for a series that goes on with something other than its last day changed. A
  // single event has no other days to tell apart.
  const isRepeated = before.recurrence !== "None" && next.recurrence !== "None";
  if (!isRepeated || isSameButForEnd(before, next)) return;
  toast.info(translate("“{{title}}” has changed from {{day}} on.", namesOf(zib, before.day)));
}

async function changeFromHere({ kind, zib }: CalendarItem, before: EventFields, next: EventFields): Promise<void> {
  // The order matters. The earlier part is kept while the event still has its old day, times and
  // title, and keepMonthDay reads the stored start before the new day is written.
  if (!isSameButForEnd(before, next)) {
    // Lectures are not split, as they are changed as a whole.
    if (kind === "event" && hasEventBegunBefore(zib, before.day)) await keepEventBefore(zib, before.day);
    await keepMonthDay(zib, before, next);
    await setCalendarEventDay(zib, next.day, timesOf(next));
    await setTitle(zib, before, next);
  }
  // Also reached when nothing but the last day differs: that needs no split and is written to the
  // series as it stands.
  await setRecurrence(zib, next);
}

async function repeatNoMore(item: CalendarItem, before: EventFields, next: EventFields): Promise<void> {
  const { day, kind, zib } = item;
  // Lends `next` the old repetition, so the comparison tells whether anything but the repetition
  // and its end was changed, such as the time or the title.
  const isAnother = !isSameButForEnd({ ...next, recurrence: before.recurrence }, before);
  // Who swaps one shift has all others still.
  if (isAnother && kind === "event" && (await isMoreThanDay(zib, day))) {
    // The new title goes to the event that moveOneOfEvent returns, so the series keeps its own.
    await setTitle(await moveOneOfEvent(zib, day, next.day, timesOf(next)), before, next);
    toast.info(translate("“{{title}}” stays on its other days.", namesOf(zib, day)));
    return;
  }
  // With days before the pressed one, the series is ended there and not cleared. A weekly event
  // since the 1st, set on the 15th to repeat no more, keeps its repetition with the 15th as last
  // day, so the 1st and the 8th remain. Pressed on its first day, it loses the repetition.
  const endsHere = next.day <= day && hasEventBegunBefore(zib, day);
  await changeFromHere(item, before, endsHere ? { ...next, recurrence: before.recurrence, until: day } : next);
}

/**
 * Compared in depth, since an equal title may come as a new array, and that should cause no write.
 */
async function setTitle(event: ZibObject, before: EventFields, { key }: EventFields): Promise<void> {
  if (!dequal(key, before.key)) await event.updateZibProperties({ key });
}

const timesOf = ({ endTime, startTime }: EventFields) => ({
  startTime: startTime || undefined,
  endTime: endTime || undefined,
});

/** What is each month on the 31st stays so when it goes on from February. */
async function keepMonthDay(event: ZibObject, before: EventFields, next: EventFields): Promise<void> {
  const rule = parseRecurrenceRule(next.recurrence, event.getPowerupProperty(Calendar, slots.RecurrenceRule));
  if (!rule) return;
  const isChosen = next.day !== before.day || next.recurrence !== before.recurrence;
  // A newly chosen day or repetition counts by itself. Otherwise the stored start goes along, so
  // that a series begun on January 31 and changed on February 28 does not become one of the 28th.
  const first = isChosen ? undefined : parseDayText(event.getPowerupProperty(Calendar, slots.StartDate));
  const changed = ruleFrom(rule, parseDayText(next.day)!, first);
  // Compared by identity: the rule is written when ruleFrom gives back another object.
  if (changed !== rule)
    await event.setPowerupPropertyAsEnum(Calendar, slots.RecurrenceRule, formatRecurrenceRule(changed));
}

/**
 * The end is blanked on both sides, because a longer or shorter series is still the same one and
 * must not be divided. Title, day, times, repetition and priority all count.
 */
const isSameButForEnd = (one: EventFields, other: EventFields) =>
  dequal({ ...one, until: "" }, { ...other, until: "" });

async function setRecurrence(event: ZibObject, { recurrence, until }: EventFields): Promise<void> {
  const isRepeated = recurrence !== "None";
  // Leaves out writes that would change nothing; undefined takes the place of a former value.
  const write = async (slot: string, text: string | undefined) => {
    if (text !== event.getPowerupProperty(Calendar, slot)) await event.setPowerupPropertyAsEnum(Calendar, slot, text);
  };
  // The rule of a former repetition may stand there still.
  const isNewRule = recurrence === "Custom" && event.getPowerupProperty(Calendar, slots.Recurrence) !== recurrence;
  // Without a rule of its own an event is offered "Custom" as "Every year", so the switch to it
  // begins with exactly that rule. One that is stored as "Custom" already keeps its rule, even if
  // another choice was tried in between.
  if (isNewRule) await write(slots.RecurrenceRule, formatRecurrenceRule({ unit: "YEARLY", interval: 1 }));
  await write(slots.Recurrence, isRepeated ? recurrence : undefined);
  // The end goes with the repetition. Its field is hidden once nothing repeats, but `until` may
  // still hold a day.
  await write(slots.EndDate, (isRepeated && until) || undefined);
}

interface EventEditorProps {
  given: EventFields;
  /** Of a repeated event: the one that was pressed. */
  item: CalendarItem;
  /** The day on which it began. */
  first: string;
}

function EventEditor({ first, given, item }: EventEditorProps): ReactElement {
  const { kind, zib } = item;
  const isTask = kind === "task";
  const [fields, setFields] = useState(given);
  const set = (changed: Partial<EventFields>) => setFields((before) => ({ ...before, ...changed }));
  // Compared in depth with the state at opening: who types something and takes it back is not
  // asked when closing.
  const isChanged = !dequal(fields, given);
  useEffect(() => {
    setCloseQuestion(isChanged ? translate("Your changes are not saved yet.") : undefined, undefined, {
      title: translate("Discard your changes?"),
      acceptButtonLabel: translate("Discard"),
    });
  }, [isChanged]);
  // Unchanged fields write nothing, but the form still closes and does what was asked for after
  // saving.
  const save = async (next: EventFields) => isChanged && (await saveEvent(item, given, next));
  // Goes by the pressed day, whatever the field for the day says by now.
  const leaveOut = async () => {
    await leaveOutDay(zib, item.day);
    await close();
  };
  // While at most the end differs, the series still begins on `first`, so its last day may lie
  // before the pressed one. Any other change makes the chosen day the beginning, and the end may
  // not come before it. Of the further buttons, the one for the notes saves first, while leaving
  // out a day and deleting do not.
  return (
    <EventForm
      title={<EventTitle zib={zib} given={given.key} set={(key) => set({ key })} />}
      fields={fields}
      begins={isSameButForEnd(fields, given) ? first : fields.day}
      set={set}
      isTask={isTask}
      hasOwnRule={given.recurrence === "Custom" && !isYearly(zib)}
      onSave={save}
      notes={<EventNotes zib={zib} />}
      saveLabel={translate("Save")}
      furtherButtons={(saveAnd) => (
        <>
          <Button kind="quiet" isInLine onClick={() => saveAnd(() => calendarTools().open(zib))}>
            {translate("Open its notes")}
          </Button>
          {given.recurrence !== "None" && !isTask && (
            <Button kind="quiet" onClick={() => void leaveOut()}>
              {translate("Leave out this day")}
            </Button>
          )}
          <Button kind="quiet" onClick={() => void remove(item)}>
            {translate("Delete")}
          </Button>
        </>
      )}
    />
  );
}

interface EventFormProps {
  title: ReactNode;
  /**
   * True if left out: an event that exists may be untitled, a new one may not.
   */
  hasTitle?: boolean;
  fields: EventFields;
  /** The first day on which it will be, or has been. */
  begins: string;
  set(changed: Partial<EventFields>): void;
  isTask?: boolean;
  /** That is none to choose from, but may stay. */
  hasOwnRule?: boolean;
  notes?: ReactNode;
  saveLabel?: string;
  /** They save first what stands in the fields. */
  furtherButtons?(saveAnd: (act: () => unknown) => void): ReactNode;
  onSave(fields: EventFields): Promise<unknown>;
}

function EventForm(props: EventFormProps): ReactElement {
  const { begins, fields, furtherButtons, hasTitle = true, isTask, notes, onSave, set, title, ...look } = props;
  const [isBusy, setBusy] = useState(false);
  const today = useToday();
  const isRepeated = !isTask && fields.recurrence !== "None";
  // An end on the first day itself is allowed: it then takes place once.
  const isOverTooSoon = isRepeated && !!fields.until && fields.until < begins;
  const isComplete = hasTitle && parseDayText(fields.day) !== undefined && !isOverTooSoon;
  const save = async (act?: () => unknown) => {
    // Enter in the title and the further buttons get here without the submit button, so its being
    // disabled is not enough. A second press during saving is dropped here, too.
    if (!isComplete || isBusy) return;
    setBusy(true);
    try {
      // An end without a start is dropped, as the empty start becomes the value. If saving fails,
      // the popup stays open with what was typed.
      await onSave({ ...fields, endTime: fields.startTime && fields.endTime });
      await close();
      // Comes after closing, so that a page it opens is not covered by the popup.
      await act?.();
    } catch (error) {
      toast.error(translate("This could not be saved: {{reason}}", { reason: (error as Error).message }));
    } finally {
      setBusy(false);
    }
  };
  const onSubmit = (event: FormEvent) => {
    // Otherwise the browser would submit the form itself and load a page.
    event.preventDefault();
    void save();
  };
  // A new start takes the end along: 09:00 to 10:00 moved to 14:00 ends at 15:00. Clearing the
  // start clears the end as well, because movedEnd then gives "". The last day has a lower bound
  // in its picker only if the beginning is still to come.
  return (
    <form onSubmit={onSubmit} className="flex flex-col gap-4">
      {title}
      <DateField
        label={translate("Day")}
        data-test="calendar-event-date-input"
        value={fields.day}
        onChange={(day) => set({ day })}
      />
      <div className="grid grid-cols-2 gap-3 *:min-w-0">
        <TimeField
          label={isTask ? translate("Time") : translate("From")}
          value={fields.startTime}
          onChange={(next) => set({ startTime: next, endTime: movedEnd(fields.startTime, fields.endTime, next) })}
        />
        {isTask ? (
          <div className="flex flex-col gap-1.5">
            <span className="font-medium text-ui">{translate("Priority")}</span>
            <TaskPriorityField value={fields.priority} onChange={(priority) => set({ priority })} />
          </div>
        ) : (
          <TimeField
            label={translate("To")}
            value={fields.endTime}
            after={fields.startTime}
            disabled={!fields.startTime}
            hint={fields.endTime && fields.endTime < fields.startTime ? translate("On the next day") : undefined}
            onChange={(endTime) => set({ endTime })}
          />
        )}
      </div>
      {!isTask && (
        <Select<Recurrence>
          aria-label={translate("Repeats")}
          value={fields.recurrence}
          options={recurrences(look.hasOwnRule)}
          onChange={(recurrence) => set({ recurrence })}
        />
      )}
      {isRepeated && (
        <DateField
          label={translate("Until")}
          value={fields.until}
          after={begins > today ? begins : undefined}
          mayBeEmpty
          error={isOverTooSoon ? translate("Before it begins") : undefined}
          onChange={(until) => set({ until })}
        />
      )}
      {notes}
      <div className="flex flex-wrap items-center gap-2">
        {furtherButtons?.((act) => void save(act))}
        <Button type="submit" kind="primary" className="ms-auto" isLoading={isBusy} disabled={!isComplete}>
          {look.saveLabel ?? translate("Add")}
        </Button>
      </div>
    </form>
  );
}

interface EventTitleProps {
  zib: ZibObject;
  given: RichText | undefined;
  set(key: RichText): void;
}

/**
 * The editor is given the title as it was at opening, while each change goes out through `set`.
 */
function EventTitle({ given = [], set, zib }: EventTitleProps): ReactElement {
  const editor = useRef<LineEditor>(null);
  useEffect(() => {
    // Set on the element, since the visible heading is a plain div and names nothing for a screen
    // reader.
    editor.current!.element.ariaLabel = translate("Title");
    editor.current!.focus();
  }, []);
  // requestSubmit fires the submit event, so Enter takes the same way through `save` as the button
  // does. A plain submit() would skip that handler.
  return (
    <div>
      <div className="mb-1.5 font-medium text-ui">{translate("Title")}</div>
      <RichTextEditor3
        editorRef={editor}
        text={given}
        setText={set}
        contextZibId={zib._id}
        keyOnlyMode
        placeholder={translate("Untitled")}
        onPressedEnter={({ target }) => (target as Element).closest("form")?.requestSubmit()}
        className="rounded-sm border px-2.5 py-1 [--line-font-size:var(--text-ui)] focus-within:zq-clr-border-accent zq-clr-border-strong"
      />
    </div>
  );
}

/** What stands below the event. It is written as everywhere, and needs no saving. */
function EventNotes({ zib: { _id: zibId, owner } }: { zib: ZibObject }): ReactElement {
  const scroller = useRef<HTMLDivElement>(null);
  const outline = useRef<HTMLDivElement>(null);
  const opened = useRef<MountedOutline>(null);
  // The outline is mounted into the two elements by hand, so they have to exist first. Another
  // event, or closing, disposes of the old outline before a new one takes its place.
  useLayoutEffect(() => {
    const focusId = [
      { type: FocusContext.Popup, key: `calendar-event-notes-${zibId}` },
      { type: FocusContext.HierarchyEditorTree },
    ];
    // Somebody who wrote there last time begins with the title again.
    if (FocusManager.isInFocusOrHasChildInFocus(focusId)) FocusManager.blurFocusedElement();
    const notes = getZibNotes(owner);
    opened.current = mountOutline(outline.current!, { notes, rootId: zibId, scroller: scroller.current!, focusId });
    return () => opened.current?.dispose();
  }, [owner, zibId]);
  // By keyboard one comes to the box first, since only the line with the caret takes keys. A letter goes into the line already.
  const begin = (event: KeyboardEvent) => {
    // Keys pressed within a line bubble up to the box as well. They have another target and are
    // left to the line.
    if (event.target !== event.currentTarget || !(isTypedSign(event) || event.key === "Enter")) return;
    // Enter would act once more in the line just made. The default of a letter is kept, since it
    // is what types it there.
    if (event.key === "Enter") event.preventDefault();
    opened.current?.controller.edits.insertZibAtEnd();
  };
  return (
    <section aria-label={translate("Notes")}>
      <h3 className="mb-1.5 font-medium text-ui">{translate("Notes")}</h3>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: it leads into the lines */}
      <div
        ref={scroller}
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the same
        tabIndex={0}
        onKeyDown={begin}
        className="h-32 overflow-y-auto rounded-sm border px-2 py-1 zq-clr-border-strong focus:zq-clr-border-accent"
      >
        <div ref={outline} className="outline" />
      </div>
    </section>
  );
}

const recurrences = (hasOwnRule?: boolean): { value: Recurrence; label: string }[] => [
  { value: "None", label: translate("Does not repeat") },
  { value: "Daily", label: translate("Every day") },
  { value: "Weekday", label: translate("From Monday to Friday") },
  { value: "Weekly", label: translate("Every week") },
  { value: "Monthly", label: translate("Every month") },
  { value: "Custom", label: hasOwnRule ? translate("By a rule of its own") : translate("Every year") },
];

/**
 * Tells the yearly rule that the list offers from others stored as "Custom": every second year has
 * interval 2 and is shown as a rule of its own.
 */
function isYearly(event: ZibObject): boolean {
  const rule = parseRecurrenceRule("Custom", event.getPowerupProperty(Calendar, slots.RecurrenceRule));
  return rule?.unit === "YEARLY" && rule.interval === 1;
}

async function remove({ day, kind, zib }: CalendarItem): Promise<void> {
  // Where there are earlier days, or notes of them, the series ends before the pressed day and
  // nothing is removed, so no question is asked. To-dos skip this and go as a whole.
  if (kind !== "task" && (hasEventBegunBefore(zib, day) || (await hasPastWithItsNotes(zib)))) {
    await endBefore(zib, day);
    return close();
  }
  // The last words of its notes go with it.
  await flushAllTextCaches();
  // Comes after the flush, so that lines typed last are there to be counted.
  if (!(await isRemovalWanted(zib))) return;
  const options = { skipLargeDeletionConfirmation: true };
  await removeWithNotice([zib], () => zib.remove(RemoveReason.DELETE_EVENT, options));
  await close();
}

/** They would go with it. */
const hasPastWithItsNotes = async (zib: ZibObject) =>
  parseRecurrence(zib.getPowerupProperty(Calendar, slots.Recurrence)) !== "None" && (await hasNotesOfPastEvent(zib));

/** What has been stays. */
async function endBefore(zib: ZibObject, day: string): Promise<void> {
  // Serves both the new end and the undoing: undefined, where there was no end before, clears it
  // again.
  const setEnd = (end: string | undefined) => zib.setPowerupPropertyAsEnum(Calendar, slots.EndDate, end);
  const former = zib.getPowerupProperty(Calendar, slots.EndDate);
  // Pressed on the 15th, the 14th becomes the last day. The former end was read before this write,
  // or Undo would have nothing to go back to.
  await setEnd(toDayText(addDays(parseDayText(day)!, -1)));
  toast.info(translate("“{{title}}” ends before {{day}}.", namesOf(zib, day)), {
    action: { label: translate("Undo"), run: () => void setEnd(former) },
    autoClose: 10_000,
  });
}

const namesOf = (zib: ZibObject, day: string) => ({
  title: truncateTitle(titleOrUntitled(zib)),
  day: dayTitle(parseDayText(day)!, getDateFormat()),
});

/** In the calendar nobody sees what else would go. */
async function isRemovalWanted(zib: ZibObject): Promise<boolean> {
  // Asks as if seen from the parent of the event, or from the event itself if it has none.
  const home = zib.parent ?? zib._id;
  const shownIn = { portalId: home, rootId: home };
  const ask = await getZibNotes(zib.owner).questionBeforeRemoval([zib._id], shownIn, RemoveReason.DELETE_EVENT);
  // Where the notes have a question of their own, it replaces the one below, and any answer but
  // "remove" keeps the event.
  if (ask) return (await ask()) === "remove";
  // Notes that it only shows stay below another event.
  const count = await numLinesBelow([zib]);
  // With nothing below it the event goes without a question.
  if (count === 0) return true;
  const lines =
    count === 1
      ? translate("1 line below it goes, too.")
      : translate("{{count, number}} lines below it go, too.", { count });
  return confirmUser(lines, {
    title: translate("Delete “{{title}}”?", { title: truncateTitle(titleOrUntitled(zib)) }),
    acceptButtonLabel: translate("Delete"),
  });
}

/**
 * The question is cleared first, or closing would ask about changes that have just been saved.
 */
async function close(): Promise<void> {
  setCloseQuestion(undefined);
  await closePopup();
}
