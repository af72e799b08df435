/** For windows, once at start-up. Most messages of a window are not for the clipper. */
export function provideClipper(): void {
  if (typeof window === "undefined") return;
  addEventListener("message", (event) => {
    if (typeof event.data?.function !== "string") return;
    void import("./page_functions.ts").then(({ messageHandler }) =>
      messageHandler(event as MessageEvent & { source: Window }),
    );
  });
}
