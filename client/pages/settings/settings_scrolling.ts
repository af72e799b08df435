import { type RefObject, useEffect, useRef, useState } from "react";

/** How much of a group must be seen for it to count. */
const SEEN_SHARE = 0.1;

interface SettingsScrolling {
  /** Of the groups that are seen, the first one. */
  activeIndex: number;
  /** Brings the beginning of a group to the top, also of one at the end of a short pane. */
  scrollTo(index: number): void;
}

/**
 * The groups are the elements with `data-group` in the container. Below them stands an element with the class
 * "settings-bottom-spacer": it gives the room that the last group needs, until it is scrolled out of sight.
 */
export function useSettingsScrolling(container: RefObject<HTMLElement | null>, contentKey: string): SettingsScrolling {
  const [seen, setSeen] = useState<readonly number[]>([]);
  const stopWatching = useRef<(() => void) | undefined>(undefined);

  // biome-ignore lint/correctness/useExhaustiveDependencies: other groups are there with another content
  useEffect(() => {
    const root = container.current;
    if (!root) return;
    const groups = groupsIn(root);
    const inView = new Set<Element>();
    const observer = new IntersectionObserver(
      (changes) => {
        for (const { isIntersecting, target } of changes) {
          if (isIntersecting) inView.add(target);
          else inView.delete(target);
        }
        setSeen(groups.flatMap((group, index) => (inView.has(group) ? [index] : [])));
      },
      { root, threshold: SEEN_SHARE },
    );
    for (const group of groups) observer.observe(group);
    return () => {
      observer.disconnect();
      stopWatching.current?.();
      setSeen([]);
      const spacer = spacerIn(root);
      if (spacer) spacer.style.height = "0px";
    };
  }, [container, contentKey]);

  const scrollTo = (index: number) => {
    const root = container.current;
    const group = root && groupsIn(root)[index];
    if (!root || !group) return;
    const show = () => group.scrollIntoView({ block: "start", inline: "nearest" });
    show();
    const missing = group.getBoundingClientRect().top - root.getBoundingClientRect().top;
    const spacer = spacerIn(root);
    if (missing > 1 && spacer) {
      spacer.style.height = `${spacer.offsetHeight + missing}px`;
      show();
    }
    stopWatching.current?.();
    stopWatching.current = watchBottomSpacer(root);
  };
  return { activeIndex: seen[0] ?? 0, scrollTo };
}

/** Takes the room away again, once nobody sees it. */
function watchBottomSpacer(root: HTMLElement): () => void {
  const watching = new AbortController();
  const look = () => {
    const spacer = spacerIn(root);
    const isSeen = spacer && spacer.getBoundingClientRect().top < root.getBoundingClientRect().bottom - 1;
    if (isSeen && spacer.offsetHeight > 0) return;
    if (spacer) spacer.style.height = "0px";
    watching.abort();
  };
  root.addEventListener("scroll", look, watching);
  return () => watching.abort();
}

const groupsIn = (root: HTMLElement) => [...root.querySelectorAll<HTMLElement>("[data-group]")];
const spacerIn = (root: HTMLElement) => root.querySelector<HTMLElement>(".settings-bottom-spacer");
