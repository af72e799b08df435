declare global {
  /** From each key to the end of the frame that shows the results for it, or for a later one, in milliseconds. */
  var answerTimes: number[];
}

/** Runs in the page, which has nothing of this file but the function itself. The search field is open and empty. */
export function startAnswerClock(): void {
  const times: number[] = [];
  globalThis.answerTimes = times;
  const results = document.querySelector<HTMLElement>("[data-answered]")!;
  const pressedAt: number[] = [];
  let numAnswered = 0;
  const afterPaint = new MessageChannel();
  afterPaint.port1.onmessage = ({ data }) => times.push(...data.map((time: number) => performance.now() - time));
  document.activeElement!.addEventListener("keydown", ({ timeStamp }) => pressedAt.push(timeStamp));
  new MutationObserver(() => {
    const answered = pressedAt.slice(numAnswered, results.dataset.answered!.length);
    numAnswered += answered.length;
    requestAnimationFrame(() => afterPaint.port2.postMessage(answered));
  }).observe(results, { attributeFilter: ["data-answered"] });
}
