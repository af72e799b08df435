/*
 * Draws one wrapping row of small facts about a document, each made by a component of its own.
 * They take the document's id, look the note up inside reactive computations, and return null when
 * they have nothing to tell, so the row holds just what applies. Hooks run before those early
 * returns, because React needs the same hooks in the same order at every render. Clicks lead to
 * another note, to a menu or to a popup anchored at the clicked element. Several menus and the
 * pills for kinds and sources are imported when they are needed, not with the header.
 */
import type { MouseEvent, ReactElement, ReactNode } from "react";
import { backlinkIds } from "#client/editor/backlinks/backlink_notes.ts";
import { showBacklinks } from "#client/editor/backlinks/backlinks.tsx";
import { contextOf } from "#client/editor/note_views/note_texts.ts";
import { formatOfZib } from "#client/editor/outline/notes/zib_look.ts";
import { outlinesOnScreen } from "#client/editor/outline/outlines_on_screen.ts";
import { editAliases, nameOf } from "#client/editor/references/alias_popup.tsx";
import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import { getTinyGraph, getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { useCardCounts } from "#client/queue/card_counts.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { DeckStatus } from "#client/records/deck_status.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { ChevronRightIcon, FlashcardsPlusIcon, LayersIcon, LinkSourceIcon, PlusIcon } from "#client/ui/icons/icons.ts";
import type { Icon } from "#client/ui/icons/make_icon.tsx";
import { showMenu } from "#client/ui/popups/context_menu.tsx";
import { findZib, iconOf, useZib } from "../../looks/note_look.ts";
import { openDocument } from "../open_document.ts";

interface DocumentFactsProps {
  zibId: string;
  /**
   * Disables the alias pill, drops the button for a first source and is passed on to the source
   * pills. Places, tags, references and cards ignore it.
   */
  readOnly?: boolean;
  /** In place of the focused pane. */
  openNote?(zibId: string): void;
}

/** The quiet line under the title: where the document stands, and who refers to it. */
export function DocumentFacts({ zibId, readOnly, openNote }: DocumentFactsProps): ReactElement {
  return (
    <div className="mt-1.5 flex min-h-6 flex-wrap items-center gap-x-3.5 text-ui zq-clr-content-tertiary">
      <PlacesAbove zibId={zibId} openNote={openNote} />
      <Tags zibId={zibId} />
      <FactsOfKind zibId={zibId} openNote={openNote} />
      <Sources zibId={zibId} readOnly={readOnly} />
      <DocumentHeaderAliasPill zibId={zibId} readOnly={readOnly} />
      <References zibId={zibId} />
      <CardFact zibId={zibId} />
      <AIFlashcardSectionsPill zibId={zibId} />
      {!readOnly && <FirstSource zibId={zibId} />}
    </div>
  );
}

/**
 * The first place alone carries an icon, and a chevron precedes each later one, so three places
 * make one icon and two chevrons. A click goes to openNote if the caller gave one, else to
 * openDocument.
 */
function PlacesAbove({ zibId, openNote }: DocumentFactsProps): ReactElement | null {
  const places = useReactive(
    () => {
      // A note that is not found counts as one without places, which hides the whole trail.
      const zib = findZib(zibId);
      return zib ? contextOf(zib) : [];
    },
    [zibId],
    "placesAbove",
  );
  if (places.length === 0) return null;
  return (
    <nav aria-label={translate("Where it is")} className="flex min-w-0 items-center gap-1">
      {places.map((zib, i) => (
        <span key={zib._id} className="flex min-w-0 items-center gap-1">
          {i > 0 && <ChevronRightIcon size={12} />}
          <Fact
            icon={i === 0 ? iconOf(zib) : undefined}
            onClick={() => (openNote ? openNote(zib._id) : openDocument(zib))}
          >
            {titleOrUntitled(zib)}
          </Fact>
        </span>
      ))}
    </nav>
  );
}

/** As on a line, and with the same menu. */
function Tags({ zibId }: { zibId: string }): ReactElement | null {
  const tags = useReactive(
    () => {
      const zib = findZib(zibId);
      const found = zib?.typeParentZibAsyncReactive().filter((tag) => !tag.isPowerup()) ?? [];
      // The type parents say which tags count, while formatOfZib supplies their names and order.
      // Both lists meet by id: with parents a and b and a look that has the tags b and c, only b
      // is drawn. An empty set spares the call of formatOfZib.
      const ids = new Set(found.map(({ _id }) => _id));
      return zib && ids.size > 0 ? (formatOfZib(zib).tags ?? []).filter(({ id }) => ids.has(id)) : [];
    },
    [zibId],
    "tagsOfDocument",
  );
  if (tags.length === 0) return null;
  // Takes the element and not the event, since currentTarget holds only while the event is
  // dispatched and this function waits for an import.
  const showMenuOf = async (badge: HTMLElement) => {
    // The tag menu acts on the root of an outline, so an outline on screen that is rooted in this
    // document is needed. Without one the click does nothing.
    const outline = [...outlinesOnScreen].find(({ controller }) => controller.tree.rootId === zibId)?.controller;
    const { showTag } = await import("#client/editor/outline/badges/badge_actions.tsx");
    if (outline) await showTag(outline, outline.tree.root, badge);
  };
  return (
    <span className="-ms-2 flex flex-wrap">
      {tags.map(({ id, name }) => (
        <button
          key={id}
          type="button"
          className="outline-tag"
          data-tag-id={id}
          onClick={({ currentTarget }) => void showMenuOf(currentTarget)}
        >
          {name}
        </button>
      ))}
    </span>
  );
}

/** The other names of the document. */
function DocumentHeaderAliasPill({ zibId, readOnly }: { zibId: string; readOnly?: boolean }): ReactElement | null {
  // One string for all names, such as "A, B" for two aliases. No aliases and no note both give an
  // empty string, which hides the pill.
  const names = useReactive(() => (findZib(zibId)?.getAliases() ?? []).map(nameOf).join(", "), [zibId], "aliases");
  const zib = useZib(zibId);
  if (!names || !zib) return null;
  return (
    <button
      type="button"
      title={translate("Aliases")}
      disabled={readOnly}
      className="max-w-64 truncate rounded-full border px-2 text-sm transition-colors enabled:hover:zq-clr-content-primary"
      onClick={({ currentTarget }) => editAliases(zib, currentTarget)}
    >
      {names}
    </button>
  );
}

function References({ zibId }: { zibId: string }): ReactElement | null {
  const count = useReactive(() => backlinkIds(findZib(zibId)).length, [zibId], "references");
  if (count === 0) return null;
  return (
    <Fact icon={LinkSourceIcon} onClick={({ currentTarget }) => showBacklinks(currentTarget)}>
      {count === 1 ? translate("1 reference") : translate("{{count, number}} references", { count })}
    </Fact>
  );
}

/** The cards of a paused document do not count. It can be woken up here. */
function CardFact({ zibId }: { zibId: string }): ReactElement | null {
  const zib = useZib(zibId);
  const counts = useCardCounts(zib);
  // Asked for apart from the counts, because a paused document can have a count of zero and must
  // still show up.
  const isPaused = useReactive(() => findZib(zibId)?.getDeckStatus() === DeckStatus.Paused, [zibId], "isPausedDeck");
  const { all, due } = counts;
  if (!zib || (all === 0 && !isPaused)) return null;
  // This phrase is also put into the longer one: 12 cards of which 3 are due read "12 cards, 3
  // due". With none due, "12 cards" stands alone.
  const count = all === 1 ? translate("1 card") : translate("{{count, number}} cards", { count: all });
  const showPractices = async (anchor: HTMLElement) => {
    const { practiceMenu } = await import("#client/queue/overview/practice_menu.ts");
    const { priorityOptions } = await import("#client/queue/deck_priority.ts");
    // A count of zero means a paused document here, as the early return has taken the other case.
    // It gets the priorities to choose from in place of the practice menu.
    showMenu(anchor, all === 0 ? priorityOptions(zib) : practiceMenu(zib, counts));
  };
  return (
    <Fact icon={LayersIcon} onClick={({ currentTarget }) => void showPractices(currentTarget)}>
      {all === 0 ? translate("Paused") : due > 0 ? translate("{{count}}, {{due, number}} due", { count, due }) : count}
    </Fact>
  );
}

/** Cards that AI has written, below a line for each text. */
function AIFlashcardSectionsPill({ zibId }: { zibId: string }): ReactElement | null {
  const sections = useReactive(() => aiFlashcardSectionsOf(zibId), [zibId], `AIFlashcardSectionsPill:${zibId}`);
  if (sections.length === 0) return null;
  // A single section opens a menu, too. Choosing an entry zooms into that section.
  const showSections = (anchor: HTMLElement) =>
    showMenu(
      anchor,
      sections.map((section) => ({ label: titleOrUntitled(section), action: () => section.zoomIntoZib() })),
    );
  return (
    <span className="print:hidden">
      <Fact icon={FlashcardsPlusIcon} onClick={({ currentTarget }) => void showSections(currentTarget)}>
        {sections.length === 1
          ? translate("1 AI flashcard section")
          : translate("{{count,number}} AI flashcard sections", { count: sections.length })}
      </Fact>
    </span>
  );
}

/** Reactive. */
function aiFlashcardSectionsOf(zibId: string): ZibObject[] {
  // Call it inside a reactive computation, as AIFlashcardSectionsPill does. The reads below are
  // what makes the pill follow later changes.
  const graph = getTinyGraph(currentKnowledgeBaseId());
  // Until the graph has loaded the answer is an empty list. The reactive read brings another run
  // once the flag changes.
  if (!graph.hasLoaded.getReactive()) return [];
  // These ids come from the whole knowledge base, so they are narrowed to the children of this
  // document before any note is fetched. With a, b and c tagged and b and d as children, only b is
  // looked up.
  const all = graph.getZibIdsTaggedWithPowerupAsyncReactive(BuiltInPowerupCode.AIGeneratedFlashcardSection);
  if (all.length === 0) return [];
  // Those of other documents stay on the disk.
  const children = new Set(findZib(zibId)?.getChildrenIdsAsyncReactive());
  return getZibCollection(currentKnowledgeBaseId()).findManyAsyncReactive(all.filter((id) => children.has(id)));
}

const KindFacts = lazyComponent(async () => (await import("./kind_facts.tsx")).KindFacts, null);

function FactsOfKind({ zibId, openNote }: DocumentFactsProps): ReactElement | null {
  const { DailyDocument, Link } = BuiltInPowerupCode;
  const zib = useZib(zibId);
  // Checked here so that the module of KindFacts is not loaded for a document that has neither
  // powerup.
  const hasKind = useReactive(
    () => [DailyDocument, Link].some((code) => findZib(zibId)?.hasPowerup(code)),
    [zibId],
    "FactsOfKind",
  );
  return zib && hasKind ? <KindFacts zib={zib} openNote={openNote} /> : null;
}

const SourcePills = lazyComponent(async () => (await import("#client/reader/sources/source_pills.tsx")).SourcePills);

function Sources({ zibId, readOnly }: { zibId: string; readOnly?: boolean }): ReactElement | null {
  const zib = useZib(zibId);
  const hasSources = useReactive(() => !!findZib(zibId)?.getSourcesRichText().length, [zibId], "hasSources");
  return zib && hasSources ? <SourcePills document={zib} readOnly={readOnly} /> : null;
}

/** Who points at the title finds it. Behind the first source stands the same button. */
function FirstSource({ zibId }: { zibId: string }): ReactElement | null {
  const zib = useZib(zibId);
  // The test from Sources turned round: with sources this button is gone, without them the pills
  // are, so the two do not stand side by side.
  const hasSources = useReactive(() => !!findZib(zibId)?.getSourcesRichText().length, [zibId], "hasSources");
  if (!zib || hasSources) return null;
  return (
    <span className="opacity-0 focus-within:opacity-100 group-hover/header:opacity-100 print:hidden [@media(hover:none)]:opacity-100">
      <Fact
        icon={PlusIcon}
        onClick={async () => (await import("#client/reader/sources/add_source.tsx")).openAddSourcePopup(zib)}
      >
        {translate("Add a source")}
      </Fact>
    </span>
  );
}

interface FactProps {
  /**
   * Drawn before the text at a fixed size. Without it the text begins at the edge.
   */
  icon?: Icon;
  /**
   * Gets the event so that callers can anchor a popup at its currentTarget.
   */
  onClick(event: MouseEvent<HTMLElement>): void;
  children: ReactNode;
}

/**
 * The shared look of the clickable facts. Letting the button shrink below its content is what
 * allows a long title to be cut off with an ellipsis and not push the row apart.
 */
function Fact({ icon: FactIcon, onClick, children }: FactProps): ReactElement {
  return (
    <button
      type="button"
      className="flex min-w-0 items-center gap-1.5 rounded-xs transition-colors hover:zq-clr-content-primary"
      onClick={onClick}
    >
      {FactIcon && <FactIcon size={14} />}
      <span className="truncate">{children}</span>
    </button>
  );
}
