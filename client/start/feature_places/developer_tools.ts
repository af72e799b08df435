/*
 * Puts the developer panel into the right sidebar, hands it the router and a few screens from
 * elsewhere, and adds the commands that lead to it. The stored flag devToolsOpen links the parts:
 * the command sets it, the tab is listed while it is true, and closing the tab clears it. The
 * floating tools go their own way and are mounted once, when the profiler or the test recorder is
 * first found switched on. The screens come in through dynamic imports, so registering them at
 * start does not load them.
 */
import { pageInside } from "#client/devtools/needs.ts";
import { addCommands } from "#client/editor/commands/feature_commands.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { onAppStarted } from "#client/runtime/window/app_start.ts";
import { NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import {
  openRightSidebar,
  RightSidebarTabId,
  registerRightSidebarTab,
} from "#client/ui/registries/right_sidebar_tabs.ts";
import { router } from "#client/window/routes/page_router.ts";
import { Env } from "#libs/shared/env.ts";
import { provide } from "#libs/shared/service.ts";

const { devToolsOpen, openProfiler, testRecorder } = UserDataStore;

/** The developer panel beside the notes, for those who ask for it by name. */
export function provideDeveloperTools(): void {
  provide(pageInside, {
    history: () => router.pathsAround,
    goBack: () => router.back(),
    goForward: () => router.forward(),
    FlowPreview: lazyComponent(
      async () => (await import("#client/audio/recorder_screens/start_recording_popup.tsx")).LectureRecorderFlowPreview,
      null,
    ),
    QueueView: lazyComponent(
      async () => (await import("#client/queue/practice/debugging/queue_debugger.tsx")).QueueDebugger,
    ),
    openInAiConsole: async (call) => (await import("#client/admin/ai/ai_console.tsx")).openCallInAiConsole(call),
    openPipelineRun: async (run) => (await import("#client/admin/ai/pipeline_popup.tsx")).openPipelineRun(run),
    PluginsView: lazyComponent(async () => (await import("#client/plugins/host/plugins_view.tsx")).PluginsView),
  });
  registerRightSidebarTab({
    id: RightSidebarTabId.DevTools,
    title: () => translate("Developer Panel"),
    // Compared with true itself, so a flag that has no value yet leaves the tab out.
    isListed: () => devToolsOpen.get() === true,
    View: lazyComponent(async () => (await import("#client/devtools/dev_tool_box.tsx")).DevToolBox),
    // Without this the flag would stay true and the closed tab would still be listed.
    onClose: () => void devToolsOpen.set(false, NOT_FOR_UNDO),
  });
  onAppStarted(() =>
    Tracker.autorun((watch) => {
      // With both off, this run has read both, so a change of either one starts it again.
      if (!openProfiler.get() && !testRecorder.isOpen.get()) return;
      // Stopped before the import begins, so that a later change of a flag cannot mount the tools
      // a second time.
      watch.stop();
      void import("#client/devtools/floating_tools.tsx").then((tools) => tools.mountFloatingTools());
    }, "floatingTools"),
  );
  addCommands({
    openDevToolBox: {
      row: {
        name: "Developer Panel",
        category: "Settings",
        quickCode: "",
        when: "always",
        keywords: "debug inspect state focus locks experiments",
        isOmnibarOnly: true,
      },
      action: { run: openDevToolBox },
    },
  });
  // Elsewhere it would only fill the list of keys.
  if (Env.deploy.isDevelopment)
    addCommands({ testRecorder: { action: { run: () => testRecorder.isOpen.set(true, NOT_FOR_UNDO) } } });
}

async function openDevToolBox(): Promise<void> {
  // The tab is listed only while the flag is true, so the flag is awaited before the sidebar is
  // asked to show it.
  await devToolsOpen.set(true, NOT_FOR_UNDO);
  openRightSidebar(RightSidebarTabId.DevTools);
}
