import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ZibType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { EventHub } from "#client/runtime/signals/event_hub.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { FocusManager } from "#client/ui/focus/focus_manager.ts";
import type { NoteChange, NotesPort, Place } from "../outline/notes/notes_port.ts";
import { EditorNodeType } from "../outline/tree/editor_tree_node.ts";

/** The ids of the notes that name this one or are tagged with it, once each. Reactive. */
export function backlinkIds(zib: ZibObject | undefined): string[] {
  if (!zib) return [];
  const ids = new Set([...zib.referencedZibIdsAsyncReactive(), ...zib.typeChildrenZibIdsAsyncReactive()]);
  // The page of a tag that stands in its table shows them as rows.
  if (zib.isTagStoredInTable()) for (const { _id } of zib.childrenZibLazy()) ids.delete(_id);
  return [...ids];
}

/**
 * The notes as an outline of backlinks sees them. Its root and its portals exist only here: a portal stands for a note
 * below which there are backlinks. What is opened in them stays closed in the documents.
 */
export class BacklinkNotes {
  readonly rootId: string;
  private readonly changed = new EventHub<NoteChange>("BacklinkNotes.changed");
  /** The lines shown of each note, in its order. */
  private idsByHome = new Map<string, string[]>();
  /** Lines that were made or put here, and below what. They stay in view there although they refer to nothing. */
  private readonly kept = new Map<string, string>();
  private readonly opened = new Set<string>();
  private readonly following: { stop(): void };

  constructor(
    private readonly notes: NotesPort,
    private readonly zibId: string,
  ) {
    this.rootId = `backlinks:${zibId}`;
    const read = () => void backlinkIds(this.zib);
    this.following = Tracker.runOnDepsChange(read, () => void this.readAgain(), "backlinks");
  }

  dispose(): void {
    this.following.stop();
  }

  /** What differs from the notes themselves. */
  get port(): NotesPort {
    const { notes } = this;
    const own: Partial<NotesPort> = {
      load: (zibId) => (zibId === this.rootId ? this.read() : notes.load(zibId, zibId)),
      loadLines: () => this.read().then(() => []),
      loadBeginning: async () => undefined,
      exists: (zibId) => this.isOwnPortal(zibId) || notes.exists(zibId),
      typeOf: (zibId) => (this.isOwnPortal(zibId) ? EditorNodeType.PORTAL : notes.typeOf(zibId)),
      look: (zibId, portalId) => {
        if (!this.isOwnPortal(portalId)) return notes.look(zibId, portalId);
        const look = notes.look(zibId, this.homeOf(portalId) || zibId);
        return { ...look, isCollapsed: look.hasChildren && !this.opened.has(zibId) };
      },
      isClosed: (zibId, portalId) => {
        if (!this.isOwnPortal(portalId)) return notes.isClosed(zibId, portalId);
        return !this.opened.has(zibId) && notes.look(zibId, zibId).hasChildren;
      },
      lacksLines: (zibId, portalId) => {
        if (!this.isOwnPortal(portalId)) return notes.lacksLines?.(zibId, portalId) ?? false;
        return this.opened.has(zibId) && (notes.lacksLines?.(zibId, zibId) ?? false);
      },
      shownChildren: (zibId, portalId) => {
        if (zibId === this.rootId) return [...this.idsByHome.keys()].map((home) => this.portalOf(home));
        if (!this.isOwnPortal(portalId)) return notes.shownChildren(zibId, portalId);
        if (zibId === portalId) return this.linesBelow(this.homeOf(portalId));
        return this.opened.has(zibId) ? notes.shownChildren(zibId, zibId) : [];
      },
      isInPlace: (zibId, place, beforeId) => {
        if (!this.isOwnPortal(place.parentId)) return notes.isInPlace(zibId, place, beforeId);
        return notes.exists(zibId) && (notes.parentOf(zibId) ?? "") === this.homeOf(place.parentId);
      },
      onChange: (listener) => {
        const tellHome = ({ place, zibId }: NoteChange) => {
          const home = place && notes.parentOf(zibId);
          if (home && this.idsByHome.has(home)) listener({ zibId: this.portalOf(home), shown: true });
        };
        const stopListening = [this.changed.addListener(listener), notes.onChange(listener), notes.onChange(tellHome)];
        return () => {
          for (const stop of stopListening) stop();
        };
      },
      create: (zibId, place) => notes.create(zibId, this.keep([zibId], place)),
      makeRoom: (place, count) => notes.makeRoom(this.placeInHome(place), count),
      move: (zibIds, from, to) => {
        const place = this.keep(zibIds, to);
        // The same context on both sides: nothing leaves a portal that is none.
        const portalId = this.homeOf(to.portalId);
        return notes.move(zibIds, this.isOwnPortal(from.portalId) ? { portalId } : from, place);
      },
      setCollapsed: async (zibIds, portalId, isCollapsed) => {
        if (!this.isOwnPortal(portalId)) return notes.setCollapsed(zibIds, portalId, isCollapsed);
        for (const zibId of zibIds) {
          if (isCollapsed) this.opened.delete(zibId);
          else this.opened.add(zibId);
          this.changed.dispatchEvent({ zibId, look: true });
        }
      },
      expandAll: async (zibId) => {
        const zib = await this.collection.findOneAsync(zibId);
        for (const below of [zib, ...((await zib?.allDescendantsAsync()) ?? [])]) if (below) this.opened.add(below._id);
      },
    };
    return new Proxy(notes, {
      get(target, name) {
        const value = own[name as keyof NotesPort] ?? target[name as keyof NotesPort];
        return typeof value === "function" ? value.bind(target) : value;
      },
    });
  }

  private get collection() {
    return getZibCollection(this.notes.knowledgeBaseId);
  }

  private get zib(): ZibObject | undefined {
    return this.collection.findOneAsyncReactive(this.zibId);
  }

  private async readAgain(): Promise<void> {
    const before = [...this.idsByHome.keys()];
    await this.read();
    for (const home of before) this.changed.dispatchEvent({ zibId: this.portalOf(home), shown: true });
    this.changed.dispatchEvent({ zibId: this.rootId, shown: true });
  }

  /** Who writes something else over a reference goes on in that line. */
  private keepWrittenLine(): void {
    const zibId = FastSession.currentZibBeingEdited.getNonReactive();
    // A text may be written after its line was left.
    if (!FocusManager.getFocusedElementId()?.some(({ key }) => key === zibId)) return;
    const home = zibId && this.notes.parentOf(zibId);
    if (home && this.idsByHome.get(home)?.includes(zibId)) this.kept.set(zibId, home);
  }

  /** The places that were written last come first. */
  private async read(): Promise<void> {
    const zib = await this.collection.findOneAsync(this.zibId);
    if (!zib) return;
    this.keepWrittenLine();
    await Promise.all([zib.ensureLoadReferencesAsync(), zib.ensureLoadTagChildrenAsync()]);
    const referring = new Set(Tracker.nonreactive(() => backlinkIds(zib)));
    const lines = await this.collection.findManyAsync([...new Set([...referring, ...this.kept.keys()])]);
    await this.loadPathsTo(lines);
    const isStillHere = ({ _id, parent }: ZibObject) => referring.has(_id) || this.kept.get(_id) === parent;
    const shown = lines.filter((line) => isStillHere(line) && isShown(line));
    const homes = new Map<string, ZibObject[]>([...this.idsByHome.keys()].map((home) => [home, []]));
    for (const line of shown.sort((a, b) => timeOf(b) - timeOf(a))) {
      const home = line.parent ?? "";
      if (!homes.has(home)) homes.set(home, []);
      homes.get(home)!.push(line);
    }
    this.idsByHome = new Map(
      [...homes]
        .filter(([, inHome]) => inHome.length > 0)
        .map(([home, inHome]) => [home, inHome.sort(byPlace).map((line) => line._id)]),
    );
  }

  /** Level by level: there may be thousands, and one request for each is more than the browser takes. */
  private async loadPathsTo(lines: readonly ZibObject[]): Promise<void> {
    const met = new Set<string>();
    for (let level = lines; level.length > 0; ) {
      const parentIds = level.map((zib) => zib.parent).filter((id) => typeof id === "string" && !met.has(id));
      for (const id of parentIds) met.add(id!);
      level = await this.collection.findManyAsync([...new Set(parentIds as string[])]);
    }
  }

  /** Some may be gone or elsewhere by now. */
  private linesBelow(home: string): string[] {
    const { notes } = this;
    const ids = (this.idsByHome.get(home) ?? []).filter(
      (id) => notes.exists(id) && (notes.parentOf(id) ?? "") === home,
    );
    const lines = new Map(ids.map((id) => [id, this.collection.findOne(id, { reactive: false })]));
    // One that is still being written stands where it was put.
    return ids.sort((a, b) => {
      const [one, other] = [lines.get(a), lines.get(b)];
      return one && other ? byPlace(one, other) : 0;
    });
  }

  /** What the user puts somewhere stays in view there. Answers where that is in the notes. */
  private keep(zibIds: readonly string[], place: Place): Place {
    const { parentId, afterId } = place;
    const inHome = this.placeInHome(place);
    this.opened.add(parentId);
    if (!this.isOwnPortal(parentId)) return inHome;
    const home = this.homeOf(parentId);
    const ids = (this.idsByHome.get(home) ?? []).filter((id) => !zibIds.includes(id));
    this.idsByHome.set(home, ids.toSpliced(afterId ? ids.indexOf(afterId) + 1 : 0, 0, ...zibIds));
    for (const zibId of zibIds) this.kept.set(zibId, inHome.parentId);
    return inHome;
  }

  private portalOf(home: string): string {
    return `${this.rootId}:${home}`;
  }

  private isOwnPortal(zibId: string): boolean {
    return zibId.startsWith(`${this.rootId}:`);
  }

  private homeOf(portalId: string): string {
    return this.isOwnPortal(portalId) ? portalId.slice(this.rootId.length + 1) : portalId;
  }

  /** A place in a portal is one below the note for which it stands. */
  private placeInHome(place: Place): Place {
    if (!this.isOwnPortal(place.portalId)) return place;
    const home = this.homeOf(place.portalId);
    if (place.parentId !== place.portalId) return { ...place, portalId: home || place.parentId };
    const [first] = this.idsByHome.get(home) ?? [];
    // Documents that stand in nothing have no neighbours: what is written behind one goes into it.
    if (!home) return { portalId: place.afterId ?? first, parentId: place.afterId ?? first };
    const siblings = place.afterId ? [] : this.notes.shownChildren(home, home);
    return {
      ...place,
      portalId: home,
      parentId: home,
      afterId: place.afterId ?? siblings[siblings.indexOf(first) - 1],
    };
  }
}

function isShown(line: ZibObject): boolean {
  if (line.type === ZibType.PORTAL || line[ZibFieldKeys.IS_NOT_SHOWN_IN_EDITOR]) return false;
  return FastSession.shouldDisplayPrivateZib.getNonReactive() || !line.getHasAncestorWithPrivatePowerup();
}

function timeOf(line: ZibObject): number {
  return line.lastDocUpdatedTime() ?? 0;
}

function byPlace(a: ZibObject, b: ZibObject): number {
  return a.getDirectFractionalIndex() < b.getDirectFractionalIndex() ? -1 : 1;
}
