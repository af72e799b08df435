import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { EventHub } from "#client/runtime/signals/event_hub.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { settingsTable } from "#client/settings/settings_table.ts";
import { FocusContext } from "#client/ui/focus/focus_id.ts";
import { FocusManager } from "#client/ui/focus/focus_manager.ts";
import type { NoteChange } from "./notes_port.ts";

/** Long enough to see the tick, and to take it back. */
const STAYS_MS = 2000;

/** Leaves finished to-dos out of outlines, for users who want that. */
export class FinishedTodos {
  readonly changed = new EventHub<NoteChange>("FinishedTodos.changed");
  private areHidden = false;
  private readonly timerByStayingId = new Map<string, ReturnType<typeof setTimeout>>();

  constructor(private readonly knowledgeBaseId: string) {
    const follow = () => {
      const wereHidden = this.areHidden;
      this.areHidden = settingsTable.collapseCompletedTodos.get();
      if (this.areHidden !== wereHidden)
        Tracker.nonreactive(() => this.changed.dispatchEvent({ zibId: "", all: true }));
    };
    Tracker.nonreactive(() => Tracker.autorun(follow, "FinishedTodos"));
  }

  shownOf(zibs: readonly ZibObject[]): readonly ZibObject[] {
    if (!this.areHidden) return zibs;
    return zibs.filter((zib) => zib.getTodoStatus() !== "Finished" || this.timerByStayingId.has(zib._id));
  }

  /** To be told of each written path. */
  follow(zibId: string, path: string): void {
    if (!this.areHidden || !path.startsWith(ZibFieldKeys.POWERUP_SLOTS)) return;
    const zib = getZibCollection(this.knowledgeBaseId).findOne(zibId, { reactive: false });
    if (!zib?.parent || !zib.getIsTodo()) return;
    const tell = () => this.changed.dispatchEvent({ zibId: zib.parent!, shown: true });
    const stay = () => this.timerByStayingId.set(zibId, setTimeout(leave, STAYS_MS));
    const leave = () => {
      if (this.isAnyInUse()) return stay();
      this.timerByStayingId.delete(zibId);
      tell();
    };
    clearTimeout(this.timerByStayingId.get(zibId));
    stay();
    tell();
  }

  /** Whoever writes on in what they have ticked, or below it, would write into another line. Several may be selected. */
  private isAnyInUse(): boolean {
    const line = FocusManager.getFocusedElementId()?.findLast(
      ({ type }) => type === FocusContext.HierarchyEditorTreeZib,
    );
    const zib = getZibCollection(this.knowledgeBaseId).findOne(line?.key, { reactive: false });
    return !!zib && [...this.timerByStayingId.keys()].some((id) => zib.isDescendantOf(id));
  }
}
