import {
  type ComponentType,
  createContext,
  createElement,
  type FunctionComponent,
  type ReactElement,
  type ReactNode,
  Suspense,
  useContext,
  useEffect,
  useState,
} from "react";

/** Code from the disk comes before this: it needs no sign that something is on its way. */
const SLOW_AFTER_MS = 200;

const ShownWhileSlow = createContext<ReactNode>(null);

/** A place whose content may have to load first. If that takes long, the fallback stands where the content will be. */
export function LoadingPlace({ fallback, children }: { fallback: ReactNode; children: ReactNode }): ReactElement {
  return createElement(Suspense, { fallback }, createElement(ShownWhileSlow, { value: fallback }, children));
}

/**
 * A component whose code loads when it is first shown. Meanwhile it shows `placeholder`; without one nothing, and after a while
 * the fallback of its `LoadingPlace`. It never suspends: React would hide all that stands beside it, and what somebody types
 * there would be lost. The loader gives a module with a default component, or the component itself; its failure reaches the
 * nearest error boundary. After `load` it shows at once.
 */
export function lazyComponent<Props extends object>(
  load: () => Promise<ComponentType<Props> | { default: ComponentType<Props> }>,
  placeholder?: ReactNode,
): FunctionComponent<Props> & { load(): Promise<unknown> } {
  let loading: Promise<unknown> | undefined;
  let outcome: { component: ComponentType<Props> } | { error: unknown } | undefined;
  const start = () =>
    (loading ??= load().then(
      (loaded) => (outcome = { component: "default" in loaded ? loaded.default : loaded }),
      (error) => (outcome = { error }),
    ));

  // biome-ignore lint/correctness/noComponentHookFactories: each is made once, when its module loads
  function Lazy(props: Props): ReactNode {
    const whileSlow = useContext(ShownWhileSlow);
    const [stage, setStage] = useState<"waiting" | "slow" | "over">(outcome ? "over" : "waiting");
    useEffect(() => {
      if (stage !== "waiting") return;
      const timer = placeholder === undefined ? setTimeout(() => setStage("slow"), SLOW_AFTER_MS) : undefined;
      void start().then(() => setStage("over"));
      return () => clearTimeout(timer);
    }, [stage]);
    if (!outcome) return stage === "slow" ? whileSlow : placeholder;
    if ("error" in outcome) throw outcome.error;
    // What loads within it has its own places.
    return createElement(ShownWhileSlow, { value: null }, createElement(outcome.component, props));
  }
  return Object.assign(Lazy, { load: start });
}
