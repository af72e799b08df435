import { type ComponentType, type MemoExoticComponent, memo, type ReactElement } from "react";
import { useReactive } from "./use_reactive.ts";

/** Gives a component further properties, computed from its own ones and reactive values; they win over passed ones. */
export function withTracker<Props extends object, Computed extends object>(
  compute: (props: Props) => Computed | undefined,
  name: string,
  onRender?: (props: Props) => void,
): (component: ComponentType<Props & Computed>) => MemoExoticComponent<(props: Props) => ReactElement> {
  return (Component) =>
    memo(function WithTracker(props: Props) {
      const computed = useReactive(() => compute(props), undefined, name);
      onRender?.(props);
      return <Component {...props} {...(computed as Computed)} />;
    });
}

/** The same with the component first. */
export function withTrackerForComponent<Props extends object, Computed extends object>(
  component: ComponentType<Props & Computed>,
  ...tracker: Parameters<typeof withTracker<Props, Computed>>
): MemoExoticComponent<(props: Props) => ReactElement> {
  return withTracker(...tracker)(component);
}
