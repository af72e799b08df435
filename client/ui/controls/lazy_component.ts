import {
  type ComponentType,
  createElement,
  type FunctionComponent,
  type ReactNode,
  use,
  useEffect,
  useState,
} from "react";

/** React keeps a fallback for 300 ms once it is shown, however soon the code is there. Code from the disk comes before this. */
const SUSPEND_AFTER_MS = 200;

/**
 * A component whose code loads when it is first shown. Meanwhile it shows `placeholder`. Without one it shows nothing, and if
 * that goes on, the nearest suspense boundary shows its fallback: right for pages, but a part of one gets a placeholder, since what
 * is typed beside it would be lost until it is there. The loader gives a module with a default component, or the
 * component itself; its failure reaches the nearest error boundary.
 */
export function lazyComponent<Props extends object>(
  load: () => Promise<ComponentType<Props> | { default: ComponentType<Props> }>,
  placeholder?: ReactNode,
): FunctionComponent<Props> {
  let loading: Promise<unknown> | undefined;
  let outcome: { component: ComponentType<Props> } | { error: unknown } | undefined;
  const start = () =>
    (loading ??= load().then(
      (loaded) => (outcome = { component: "default" in loaded ? loaded.default : loaded }),
      (error) => (outcome = { error }),
    ));

  // biome-ignore lint/correctness/noComponentHookFactories: each is made once, when its module loads
  return function Lazy(props) {
    const [stage, setStage] = useState<"waiting" | "slow" | "over">(outcome ? "over" : "waiting");
    useEffect(() => {
      if (stage !== "waiting") return;
      const timer = placeholder === undefined ? setTimeout(() => setStage("slow"), SUSPEND_AFTER_MS) : undefined;
      void start().then(() => setStage("over"));
      return () => clearTimeout(timer);
    }, [stage]);
    if (stage === "slow") use(start());
    if (!outcome) return placeholder;
    if ("error" in outcome) throw outcome.error;
    return createElement(outcome.component, props);
  };
}
