import { expect, test, vi } from "vitest";
import { onAltAlone } from "./alt_key.ts";

test.each([
  ["keydown Alt, keyup Alt", 1],
  ["keydown Alt, keydown ArrowUp, keyup ArrowUp, keyup Alt", 0],
  ["keydown Shift, keydown Alt shiftKey, keyup Alt", 0],
  ["keydown Alt, keydown Alt repeat, keyup Alt", 0],
  ["keydown Alt, pointerdown, keyup Alt", 0],
  // Alt+Tab: the desktop takes the second key, and gives the window back while Alt is still down.
  ["keydown Alt, blur, keyup Alt", 0],
  ["keyup Alt", 0],
])("%s", (events, times) => {
  const [target, callback] = [new EventTarget(), vi.fn()];
  onAltAlone(callback, target);
  for (const [type, key, flag = "none"] of events.split(", ").map((event) => event.split(" "))) {
    target.dispatchEvent(Object.assign(new Event(type), { key, [flag]: true }));
  }
  expect(callback).toHaveBeenCalledTimes(times);
});
