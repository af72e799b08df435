import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { EventHub } from "#client/runtime/signals/event_hub.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { FastSession } from "#client/settings/fast_session.ts";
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
    const followJump = () => {
      const line = FastSession.activeClickReferenceGlowAnchor.get();
      if (line && this.areHidden) void this.showWayTo(line.zibId);
    };
    Tracker.nonreactive(() => {
      Tracker.autorun(follow, "FinishedTodos");
      Tracker.autorun(followJump, "FinishedTodos");
    });
  }

  /** `areWanted`: somebody looks for what is done. */
  shownOf(zibs: readonly ZibObject[], areWanted: () => boolean): readonly ZibObject[] {
    if (!this.areHidden || areWanted()) return zibs;
    return zibs.filter((zib) => !isFinished(zib) || this.timerByStayingId.has(zib._id));
  }

  /** To be told of each written path. */
  follow(zibId: string, path: string): void {
    if (!this.areHidden || !path.startsWith(ZibFieldKeys.POWERUP_SLOTS)) return;
    const zib = getZibCollection(this.knowledgeBaseId).findOne(zibId, { reactive: false });
    if (zib?.getIsTodo()) this.letStay(zib);
  }

  /** Search and references lead to lines below finished ones, too. */
  private async showWayTo(zibId: string): Promise<void> {
    const zib = await getZibCollection(this.knowledgeBaseId).findOneAsync(zibId);
    for (const each of (await zib?.getAncestorsAsync()) ?? []) if (isFinished(each)) this.letStay(each);
  }

  private letStay(zib: ZibObject): void {
    if (!zib.parent) return;
    const { _id } = zib;
    const tell = () => this.changed.dispatchEvent({ zibId: zib.parent!, shown: true });
    const stay = () => this.timerByStayingId.set(_id, setTimeout(leave, STAYS_MS));
    const leave = () => {
      if (this.isAnyInUse()) return stay();
      this.timerByStayingId.delete(_id);
      tell();
    };
    clearTimeout(this.timerByStayingId.get(_id));
    stay();
    tell();
  }

  /** Whoever writes on in what they have ticked, or below it, would write into another line. Several may be selected. */
  private isAnyInUse(): boolean {
    const line = FocusManager.getFocusedElementId()?.findLast(
      ({ type }) => type === FocusContext.HierarchyEditorTreeZib,
    );
    // Somebody is on the way to it, until its document is open.
    const next = FastSession.activeClickReferenceGlowAnchor.getNonReactive()?.zibId;
    const used = getZibCollection(this.knowledgeBaseId).findMany([line?.key ?? "", next ?? ""], { reactive: false });
    return [...this.timerByStayingId.keys()].some((id) => used.some((zib) => zib.isDescendantOf(id)));
  }
}

const isFinished = (zib: ZibObject) => zib.getTodoStatus() === "Finished";
