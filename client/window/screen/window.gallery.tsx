/*
 * Supplies a gallery page with three samples: a column of sidebar rows, a bare full window with a
 * message and a button, and what stands in for a missing document. The samples are functions, so
 * their elements are made when show is called and not when the module loads. The satisfies clause
 * checks the object against GalleryPage without widening its type.
 */
import { Button } from "#client/ui/controls/button.tsx";
import { FullWindow } from "#client/ui/display/full_window.tsx";
import type { GalleryPage } from "#client/ui/gallery/gallery_page.ts";
import { CalendarAltIcon, LayersIcon, NotesIcon, SidebarSearchIcon } from "#client/ui/icons/icons.ts";
import { MissingDocument } from "../documents/missing_document.tsx";
import { SidebarRow } from "../sidebar/sidebar_row.tsx";

/**
 * The rows are here to be looked at, so they share one handler that does nothing and a click leads
 * nowhere.
 */
const onClick = () => {};

export default {
  title: "Window",
  samples: [
    {
      name: "Rows of the sidebar",
      show: () => (
        <div className="flex w-60 flex-col gap-0.5 rounded-md zq-clr-background-secondary p-2 text-ui">
          <SidebarRow icon={SidebarSearchIcon} label="Search" shortcut="Mod+P" onClick={onClick} />
          <SidebarRow icon={CalendarAltIcon} label="Today" onClick={onClick} />
          <SidebarRow
            icon={LayersIcon}
            label="Flashcards"
            count={24}
            countHint="24 to today's goal"
            onClick={onClick}
          />
          <SidebarRow icon={NotesIcon} label="All notes" isCurrent onClick={onClick} />
        </div>
      ),
    },
    {
      name: "A bare window",
      show: () => (
        <div className="rounded-md border">
          <FullWindow title="This could not be shown">
            <p className="mb-6">Your notes are safe.</p>
            <Button kind="primary">Reload</Button>
          </FullWindow>
        </div>
      ),
    },
    {
      name: "A document that is gone",
      show: () => (
        <div className="rounded-md border">
          <MissingDocument zibId="" />
        </div>
      ),
    },
  ],
} satisfies GalleryPage;
