import { dequal } from "dequal";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { demandRoom } from "./contributions.ts";
import type { InstalledPlugin } from "./installed_plugins.ts";
import { type RunMethod, type Widget, type WidgetContext, WidgetInstance, widgetInstances } from "./widget_instance.ts";

export type PluginLoadStatus = "loading" | "activated" | "error" | "off";

/** Where frames live that nobody sees. */
const HIDDEN_FRAMES = "plugin-container";

/** One running plugin. Its index widget, which nobody sees, registers all that the plugin brings. */
export class PluginHost {
  readonly status = new ReactiveVar<PluginLoadStatus>("loading", Object.is, "pluginStatus");
  readonly registeredWidgets = new ReactiveVar<readonly Widget[]>([], Object.is, "pluginWidgets");
  private readonly index: WidgetInstance;

  constructor(
    readonly userPluginInfo: InstalledPlugin,
    private readonly runMethod: RunMethod,
  ) {
    const widget = { fileName: userPluginInfo.manifest.index, location: "index", options: {} };
    this.index = new WidgetInstance(this, widget, true, runMethod);
    hiddenFrames().append(this.index.frame);
  }

  registerWidget(fileName: string, location: string, options: Widget["options"] = {}): void {
    const widget = { fileName, location, options };
    const registered = this.registeredWidgets.getNonReactive();
    // Pages may share the script that registers them: one on screen would begin anew for ever.
    if (registered.some((other) => dequal(other, widget))) return;
    const others = registered.filter((other) => other.fileName !== fileName);
    const { pluginId } = this.userPluginInfo;
    demandRoom(
      others.map(() => ({ pluginId })),
      pluginId,
    );
    this.registeredWidgets.set([...others, widget]);
  }

  /** For whoever shows it. The frame has to stay where it is put: moved, its page loads anew. */
  openWidget(widget: Widget, getContext: () => WidgetContext): WidgetInstance {
    return new WidgetInstance(this, widget, false, this.runMethod, getContext);
  }

  stop(): void {
    for (const instance of [...widgetInstances.values()]) if (instance.pluginHost === this) instance.destroy();
    this.registeredWidgets.set([]);
    this.status.set("off");
  }
}

function hiddenFrames(): HTMLElement {
  const existing = document.getElementById(HIDDEN_FRAMES);
  if (existing) return existing;
  const container = document.createElement("div");
  container.id = HIDDEN_FRAMES;
  // No style of a plugin can undo this and lay its page over the window.
  container.style.setProperty("display", "none", "important");
  document.body.append(container);
  return container;
}
