/*
 * Draws the gallery: the list of pages beside the samples of the open page or of a search. The
 * title of the open page stands in the hash, the rest of the view in the query. Both give the
 * first state; after that, `change` sets the React state and the query together, and `shownPages`
 * picks the samples from them in each render.
 */
import "../theme/theme.css";
import { type ReactElement, useState } from "react";
import { createRoot } from "react-dom/client";
import { setTrackerHookImplementation } from "#client/runtime/signals/tracker_hook.ts";
import { Button } from "../controls/button.tsx";
import { Select } from "../controls/select.tsx";
import { Switch } from "../controls/switch.tsx";
import { TextField } from "../controls/text_field.tsx";
import { useReactive } from "../hooks/use_reactive.ts";
import { PopupLayer } from "../popups/popup_layer.tsx";
import { setTheme, useIsDarkMode } from "../theme/dark_mode.ts";
import type { GalleryPage } from "./gallery_page.ts";
import {
  type GalleryState,
  type GalleryWidth,
  galleryWidths,
  readGalleryState,
  shownPages,
  writeGalleryState,
} from "./gallery_state.ts";

// Stands before the first render, so that the hook is in place when components begin to draw.
setTrackerHookImplementation(useReactive);

/**
 * Vite expands the pattern at build time, so it must stay a literal. With `eager`, the modules are
 * there at once and `pages` needs no waiting.
 */
const modules = import.meta.glob<{ default: GalleryPage }>("../../**/*.gallery.tsx", { eager: true });
/**
 * The order also decides which page opens without a hash: the first by title.
 */
const pages = Object.values(modules)
  .map((module) => module.default)
  .sort((a, b) => a.title.localeCompare(b.title));

const widths = Object.keys(galleryWidths) as GalleryWidth[];

// For screenshots: gallery.html?dark#Controls
if (new URLSearchParams(location.search).has("dark")) setTheme("dark");

createRoot(document.getElementById("root")!).render(<Gallery />);

function Gallery(): ReactElement {
  const [title, setTitle] = useState(decodeURIComponent(location.hash.slice(1)) || pages[0].title);
  const [state, setState] = useState(() => readGalleryState(location.search));
  // Part of each sample's key. A new number makes React mount the samples anew, so their state
  // starts over.
  const [numReplays, setNumReplays] = useState(0);
  const isDark = useIsDarkMode();
  // A hash that names no page falls back to the first one.
  const page = pages.find((each) => each.title === title) ?? pages[0];
  // It builds on the state of the current render, so a second call in the same event would undo
  // the first: pass all changes in one call.
  const change = (changes: Partial<GalleryState>) => {
    const next = { ...state, ...changes };
    setState(next);
    // Replacing adds no step to the browser's history, however much is typed into the search.
    // Starting from the present query keeps parameters such as `dark`.
    history.replaceState(null, "", `${writeGalleryState(next, location.search)}${location.hash}`);
  };
  return (
    <div className="grid h-full grid-cols-[180px_minmax(0,1fr)]">
      <nav className="flex flex-col gap-0.5 overflow-y-auto border-r zq-clr-background-secondary px-2 py-3 text-ui">
        <TextField
          type="search"
          className="mb-2"
          aria-label="Search samples"
          placeholder="Search samples"
          value={state.q}
          onChange={(q) => change({ q, only: undefined })}
        />
        {pages.map((each) => (
          <a
            key={each.title}
            href={`#${encodeURIComponent(each.title)}`}
            onClick={() => {
              // This runs before the browser follows the link: `change` still writes the old hash,
              // and the link then sets the new one.
              setTitle(each.title);
              change({ q: "", only: undefined });
            }}
            aria-current={each === page && !state.q ? "page" : undefined}
            className="rounded-sm px-2 py-1.5 font-medium zq-clr-content-secondary hover:zq-clr-background-tertiary aria-[current]:zq-clr-background-tertiary aria-[current]:zq-clr-content-primary"
          >
            {each.title}
          </a>
        ))}
        <div className="mt-auto flex flex-col gap-2 px-2 pt-3">
          <Select
            aria-label="Width"
            value={state.width}
            options={widths.map((value) => ({ value, label: `Width: ${value}` }))}
            onChange={(width) => change({ width })}
          />
          {/* So that what moves when it appears can be seen again. */}
          <Button size="small" onClick={() => setNumReplays(numReplays + 1)}>
            Replay
          </Button>
          <div className="flex items-center justify-between">
            Dark
            <Switch aria-label="Dark" checked={isDark} onChange={(dark) => setTheme(dark ? "dark" : "light")} />
          </div>
        </div>
      </nav>
      <main className="overflow-auto px-8 py-6">
        <div className="flex max-w-[900px] flex-col gap-7" style={{ width: galleryWidths[state.width] }}>
          {shownPages(pages, page, state).flatMap(({ samples, title: pageTitle }) =>
            samples.map(({ name, show: Sample }) => (
              <section key={`${pageTitle} ${name} ${numReplays}`} className="group">
                <h2 className="mb-2.5 flex h-5 items-center gap-3 font-semibold text-xs zq-clr-content-tertiary tracking-[0.02em]">
                  {state.q ? `${pageTitle}: ${name}` : name}
                  <Button
                    kind="quiet"
                    size="small"
                    className="opacity-0 focus-visible:opacity-100 group-hover:opacity-100"
                    onClick={() => {
                      // The hash comes first because `change` copies it into the address. A sample
                      // found by a search may belong to another page, and `only` counts just on
                      // the open one, so that page has to be opened too.
                      location.hash = encodeURIComponent(pageTitle);
                      setTitle(pageTitle);
                      // `q` stays as it is: `shownPages` passes over it while `only` is set, and
                      // "All" brings the search back.
                      change({ only: state.only ? undefined : name });
                    }}
                  >
                    {state.only ? "All" : "Only this"}
                  </Button>
                </h2>
                <Sample />
              </section>
            )),
          )}
        </div>
      </main>
      <PopupLayer />
    </div>
  );
}
