/*
 * Builds the frame around each phone screen: header, strip of days, banners, the screen itself and
 * the bar at the bottom. readPlace gathers what depends on the route, the focused pane and the
 * settings into one object, and PhoneFrame draws from it, so a change in any of these redraws the
 * frame. The header is left out on the home screen, and header and bottom bar both go while the
 * toolbars are hidden. The shown month is the one state kept here, because the strip sets it and
 * the header reads it.
 */
import { type ReactElement, type ReactNode, Suspense, useState } from "react";
import { learningPlace } from "#client/learning/needs.ts";
import { dayOfDailyDocument } from "#client/model/daily/daily_documents.ts";
import { parseDayText } from "#client/model/todos/calendar_days.ts";
import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import { translate } from "#client/runtime/translate.ts";
import { isAiTutorEnabled } from "#client/settings/ai_features.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { ArrowLeftIcon, BookOpenTextIcon, ExplainAiTutorIcon } from "#client/ui/icons/icons.ts";
import { PageActionPlace } from "#client/ui/registries/page_action.tsx";
import { ErrorBoundary } from "#client/window/errors/error_boundary.tsx";
import { findZib } from "#client/window/looks/note_look.ts";
import { learning, partsOfPages } from "#client/window/needs.ts";
import { router } from "#client/window/routes/page_router.ts";
import { screenOf } from "#client/window/routes/screens.ts";
import { SyncDot } from "#client/window/sync_status/sync_dot.tsx";
import { panes } from "#client/window/tabs/window_tabs.ts";
import { backendBaseUrl } from "#libs/shared/env.ts";
import { DayHeader, DayStrip } from "./day_strip.tsx";
import { MobileTabBar } from "./mobile_tab_bar.tsx";
import "./start_phone.ts";

const PageBanners = lazyComponent<object>(() => partsOfPages().PageBanners());
const MobileEditorToolbar = lazyComponent(
  async () => (await import("./mobile_editor_toolbar.tsx")).MobileEditorToolbar,
  <MobileTabBar />,
);

/**
 * The actions sit in the header, so they aren't seen on the home screen or while the bars are
 * hidden.
 */
export interface PhoneFrameProps {
  main: ReactNode;
  actions?: ReactNode;
}

/** A header that says where one is, the screen, and the ways around. */
export function PhoneFrame({ main, actions }: PhoneFrameProps): ReactElement {
  const { areBarsShown, dayText, hasSyncDot, isHome, isTutorOffered, sourceToLearn, title, visit } = useReactive(
    readPlace,
    [],
    "PhoneFrame",
  );
  // Undefined until the strip reports a month through onShowMonth.
  const [month, setMonth] = useState<Date>();
  // Only a daily document has a day text. For others there is no day, so the header shows the
  // title and the strip is left out. The day text is also the key of the header, which therefore
  // starts afresh on another day.
  const day = parseDayText(dayText);
  return (
    <div className="flex h-full flex-col overflow-hidden pt-[env(safe-area-inset-top)]">
      {!isHome && areBarsShown && (
        // What the screen offers goes below the title where it would leave that no room.
        <header className="@container flex min-h-12 shrink-0 flex-wrap items-center justify-end gap-x-1 border-b px-1 pb-0.5">
          <button
            type="button"
            aria-label={translate("Back")}
            className="grid size-11 place-items-center rounded-full zq-clr-content-secondary"
            onClick={() => (router.canGoBack ? router.back() : router.go("MobileHome"))}
          >
            <ArrowLeftIcon size={20} />
          </button>
          {day ? (
            <DayHeader key={dayText} day={day} month={month} />
          ) : (
            <span className="min-w-0 flex-[1_1_48px] truncate font-semibold text-base">{title}</span>
          )}
          {hasSyncDot && <SyncDot />}
          {sourceToLearn && (
            <IconButton
              icon={BookOpenTextIcon}
              size="large"
              label={translate("Learn This")}
              onClick={() => void learningPlace().open(sourceToLearn)}
            />
          )}
          {isTutorOffered && <AskTutorButton />}
          {actions}
          <PageActionPlace />
        </header>
      )}
      {day && <DayStrip day={day} onShowMonth={setMonth} />}
      <Suspense>
        <PageBanners />
      </Suspense>
      <main data-window-region className="min-h-0 flex-1">
        <ErrorBoundary resetKey={visit}>{main}</ErrorBoundary>
      </main>
      {areBarsShown && <MobileEditorToolbar fallback={<MobileTabBar />} />}
    </div>
  );
}

function AskTutorButton(): ReactElement {
  // The chat is imported on the press, so the frame can be shown before that code has been loaded.
  return (
    <IconButton
      icon={ExplainAiTutorIcon}
      size="large"
      label={translate("Ask Zibby")}
      onClick={async () => (await import("#client/ai_agent/open_chat.ts")).openAIChat()}
    />
  );
}

/**
 * Reactive: it runs inside useReactive, and what it reads with get() or from the router decides
 * when the frame is drawn again.
 */
function readPlace() {
  // The context serves as the reset key of the error boundary, so that a failure on one screen
  // doesn't stay in place of the next one.
  const { context: visit, name, path } = router.current();
  // Falsy unless a document route is open and the focused pane's document is found. The fields
  // below lean on that: on MobileHome there is no sync dot, tutor or source to learn, and the
  // title comes from the screen's entry for the path.
  const document = name?.endsWith("DocumentTree.show") && panes.focusedPane && findZib(panes.focusedPane.zibId);
  return {
    visit,
    // A PDF takes their room while somebody reads on.
    areBarsShown: FastSession.unifiedLearningPageToolbarsVisible.get(),
    isHome: name === "MobileHome",
    hasSyncDot: document && !document.isDrawing(),
    isTutorOffered: backendBaseUrl && document && !document.isDrawing() && isAiTutorEnabled(),
    sourceToLearn: document && !panes.focusedPane?.prefix && learning().canTeachThis() ? document._id : undefined,
    title: document ? titleOrUntitled(document) : screenOf(path).title,
    dayText: document ? dayOfDailyDocument(document) : undefined,
  };
}
