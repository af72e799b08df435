import { addCommands } from "#client/editor/commands/feature_commands.ts";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { sourceViews } from "#client/ui/registries/source_views.ts";

export function provideGraphView(): void {
  sourceViews.add("graph", {
    matches: (_, prefix) => prefix === "graph",
    View: lazyComponent(async () => (await import("./graph_viewer.tsx")).GraphViewer),
  });
  addCommands({
    graph: {
      action: {
        // The command may have been typed into a line of its own, which has nothing else.
        async run(lookup) {
          await lookup.settle();
          const [zib] = lookup.zibs;
          await (zib && !zib.isTextEmpty() ? zib : lookup.document)?.openGraphView();
        },
      },
    },
  });
}
