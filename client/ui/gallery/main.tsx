import "../theme/theme.css";
import { type ReactElement, useState } from "react";
import { createRoot } from "react-dom/client";
import { setTrackerHookImplementation } from "#client/runtime/tracker_hook.ts";
import { Switch } from "../controls/switch.tsx";
import { useReactive } from "../hooks/use_reactive.ts";
import { PopupLayer } from "../popups/popup_layer.tsx";
import { setTheme, useIsDarkMode } from "../theme/dark_mode.ts";
import type { GalleryPage } from "./sample.ts";

setTrackerHookImplementation(useReactive);

const modules = import.meta.glob<{ default: GalleryPage }>("../../**/*.gallery.tsx", { eager: true });
const pages = Object.values(modules)
  .map((module) => module.default)
  .sort((a, b) => a.title.localeCompare(b.title));

// For screenshots: gallery.html?dark#Controls
if (new URLSearchParams(location.search).has("dark")) setTheme("dark");

createRoot(document.getElementById("root")!).render(<Gallery />);

function Gallery(): ReactElement {
  const [title, setTitle] = useState(decodeURIComponent(location.hash.slice(1)) || pages[0].title);
  const isDark = useIsDarkMode();
  const page = pages.find((each) => each.title === title) ?? pages[0];
  return (
    <div className="grid h-full grid-cols-[180px_minmax(0,1fr)]">
      <nav className="flex flex-col gap-0.5 border-r zq-clr-background-secondary px-2 py-3 text-ui">
        {pages.map((each) => (
          <a
            key={each.title}
            href={`#${encodeURIComponent(each.title)}`}
            onClick={() => setTitle(each.title)}
            aria-current={each === page ? "page" : undefined}
            className="rounded-sm px-2 py-1.5 font-medium zq-clr-content-secondary hover:zq-clr-background-tertiary aria-[current]:zq-clr-background-tertiary aria-[current]:zq-clr-content-primary"
          >
            {each.title}
          </a>
        ))}
        <div className="mt-auto flex items-center justify-between px-2">
          Dark
          <Switch aria-label="Dark" checked={isDark} onChange={(dark) => setTheme(dark ? "dark" : "light")} />
        </div>
      </nav>
      <main className="overflow-auto px-8 py-6">
        <div className="flex max-w-[900px] flex-col gap-7">
          {page.samples.map(({ name, show: Sample }) => (
            <section key={name}>
              <h2 className="mb-2.5 font-semibold text-xs zq-clr-content-tertiary tracking-[0.02em]">{name}</h2>
              <Sample />
            </section>
          ))}
        </div>
      </main>
      <PopupLayer />
    </div>
  );
}
