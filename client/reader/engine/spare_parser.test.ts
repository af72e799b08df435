/*
 * Checks in which order pages are drawn when a huge first page keeps the parser busy. The usual
 * parser is a stub that answers nothing until `finishFirst` is called; the spare one draws at once
 * or throws. Both write to the one list `drawn`, which the tests compare. The timers are real, so
 * a held-up page waits for a look at 250 ms before it goes to the spare parser.
 */
import { expect, test } from "vitest";
import type { RenderAnswer, RenderRequest } from "./pdf_types.ts";
import { SpareParser } from "./spare_parser.ts";

const request = (pageNumber: number) =>
  ({ canvasKey: `page ${pageNumber}`, pageNumber, requestId: 1 }) as RenderRequest;

/** Page 1 has the parser, and is drawn when `finishFirst` is called: after it come the others that are still wanted. */
function open({ canOpenAgain = true } = {}) {
  const drawn: string[] = [];
  const leftOut = new Set<number>();
  let finishFirst = () => {};
  const isFirstDone = new Promise<void>((resolve) => {
    finishFirst = resolve;
  });
  const draw = (parser: string, pageNumber: number): RenderAnswer => {
    drawn.push(`${parser} ${pageNumber}`);
    return { pageNumber, invalidateSelectableTextBoxes: false };
  };
  const usual = {
    heldUpFor: (pageNumber: number) => (pageNumber === 1 ? 0 : 5000),
    // `add` gives back the set, so `!!` makes this true and the page is skipped from now on. A
    // page that was already drawn here gives false and isn't added.
    leaveOut: ({ pageNumber }: RenderRequest) => !drawn.includes(`usual ${pageNumber}`) && !!leftOut.add(pageNumber),
    async renderPage({ pageNumber }: RenderRequest) {
      await isFirstDone;
      return leftOut.has(pageNumber) ? { pageNumber, invalidateSelectableTextBoxes: false } : draw("usual", pageNumber);
    },
  };
  const pictures = {
    attachCanvas() {},
    detachCanvas() {},
    async renderPage({ pageNumber }: RenderRequest) {
      if (!canOpenAgain) throw new Error("The file is gone");
      return draw("spare", pageNumber);
    },
  };
  const parser = new SpareParser(usual, () => ({ pictures, destroy: async () => {} }));
  return { parser, drawn, finishFirst };
}

test("pages behind a huge one are drawn before it, and only once", async () => {
  const { parser, drawn, finishFirst } = open();
  const first = parser.renderPage(request(1));
  await Promise.all([2, 3].map((pageNumber) => parser.renderPage(request(pageNumber))));
  finishFirst();
  await first;
  parser.end();
  expect(drawn).toEqual(["spare 2", "spare 3", "usual 1"]);
});

test("a page that can't be drawn sooner comes after the huge one", async () => {
  const { parser, drawn, finishFirst } = open({ canOpenAgain: false });
  const pages = [1, 2].map((pageNumber) => parser.renderPage(request(pageNumber)));
  // 400 ms is after the first look at 250 ms, so by then page 2 has failed on the spare parser and
  // waits for the usual one.
  setTimeout(finishFirst, 400);
  await Promise.all(pages);
  parser.end();
  expect(drawn).toEqual(["usual 1", "usual 2"]);
});
