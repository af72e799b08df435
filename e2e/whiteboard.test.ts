/*
 * Runs the drawing tools and the camera of the whiteboard in a built page, and checks the markup
 * they let through, the marks they set and where the surface lies after a drag. All tests share
 * this page, and each begins with the element "drawings" empty. Functions handed to evaluate run
 * in the page, so they reach the tools only through window and get their values as arguments.
 */
import type { Page } from "playwright-core";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { openBuiltPage } from "./built_page.ts";

let page: Page;
let opened: Awaited<ReturnType<typeof openBuiltPage>>;
beforeAll(async () => {
  opened = await openBuiltPage("whiteboard");
  page = opened.page;
});
afterAll(() => opened?.close());
beforeEach(() => page.evaluate(() => document.getElementById("drawings")!.replaceChildren()));

/**
 * The shapes in the tests are measured against this view box of 9 by 9. Without the second
 * namespace, xlink:href would be no valid XML.
 */
const root = (content: string, attributes = "") =>
  `<svg xmlns="http://www.w3.org/2000/svg" xmlns:xlink="http://www.w3.org/1999/xlink" viewBox="0 0 9 9" ${attributes}>${content}</svg>`;

/** Puts them into the page as lessons do, and answers what then stands there. */
const draw = (...markups: string[]) =>
  page.evaluate((given) => {
    const drawings = document.getElementById("drawings")!;
    // Each markup gets a place of its own, so the answers keep the order of what was given. They
    // are read back from the page and therefore written as the browser does it: <path/> comes back
    // as <path></path>.
    drawings.innerHTML = given.map((markup) => `<div>${window.tools.toSafeSvg(markup) ?? "refused"}</div>`).join("");
    return [...drawings.children].map(({ innerHTML }) => innerHTML);
  }, markups);

test("A drawing of a model asks no host for anything, runs nothing and stays in its place", async () => {
  const asked: string[] = [];
  page.on("request", (request) => asked.push(request.url()));
  // The number in the address tells which way was used, if one is asked for after all.
  const outside = (way: number) => `http://elsewhere.example/${way}`;
  const shapes = [
    ...["mask", "marker-end", "clip-path", "fill", "stroke", "filter"].map(
      (name, i) => `<path d="M0 0L9 9" ${name}="url(${outside(i)})"/>`,
    ),
    `<rect fill="url( '${outside(10)}' )" width="9" height="9"/>`,
    `<rect fill="u\\72l(${outside(11)})" width="9" height="9"/>`,
    `<rect style="mask:u\\72l(${outside(12)})" width="9" height="9"/>`,
    `<image href="${outside(13)}" width="9" height="9"/><image xlink:href="${outside(14)}" width="9" height="9"/>`,
    `<use href="${outside(15)}#a"/><style>rect { fill: url(${outside(16)}) }</style>`,
    `<foreignObject width="9" height="9"><img xmlns="http://www.w3.org/1999/xhtml" src="${outside(17)}"/></foreignObject>`,
    `<filter id="f"><feImage href="${outside(18)}"/></filter><rect filter="url(#f)" width="9" height="9"/>`,
    `<script>ran = true</script><a href="javascript:ran = true"><rect onclick="ran = true" width="9" height="9"/></a>`,
    `<rect id="a" width="9" height="9"><set attributeName="href" to="${outside(19)}"/></rect>`,
    `<image href="data:image/s&#10;vg+xml,%3Csvg/%3E" width="9" height="9"/>`,
    `<rect mask="image-set('${outside(21)}' 1x)" width="9" height="9"/>`,
  ];
  const covering = `class="fixed inset-0" style="position:fixed;inset:0;background:url(${outside(20)});width:99vw"`;
  const [html] = await draw(root(shapes.join(""), covering));
  // The callback of the first frame runs before that frame is painted, the one of the second after
  // it. By then, what styles and painting ask for has been requested.
  await page.evaluate(() => new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn))));

  expect(asked.filter((url) => url.includes("elsewhere"))).toEqual([]);
  expect(html).not.toMatch(/elsewhere|ran =|position|class=|<style|foreignObject|<image[^>]*href/i);
  // Six paths and seven rectangles went in, so a drawing that was refused or emptied doesn't pass.
  expect(html.match(/<(rect|path)/g)!.length).toBeGreaterThan(10);
});

test.each(['overflow="visible"', 'transform="scale(99)"', 'style="transform: scale(99)"'])(
  "What lies beside a drawing with %s can still be pressed",
  async (attribute) => {
    await draw(root('<rect x="-999" y="-999" width="1999" height="1999"/>', `width="50" height="50" ${attribute}`));
    const isCovered = await page.evaluate(() => {
      // The drawing is 50 pixels wide and high, so this point lies 100 pixels to the right of its
      // edge, at half its height. The rectangle reaches far beyond it and would be hit there if it
      // weren't cut off.
      const { left, top } = document.querySelector("#drawings > div")!.getBoundingClientRect();
      return document.elementFromPoint(left + 150, top + 25)?.closest("svg") != null;
    });
    expect(isCovered).toBe(false);
  },
);

test("Copies of copies and masks within masks don't hold up the window, and simple ones stay", async () => {
  // With three levels, g1 refers ten times to #g0, g2 ten times to #g1 and g3 ten times to #g2.
  // That is little markup, but each level multiplies the work by ten: nine of them make a thousand
  // million copies.
  const tenfold = (part: string, levels: number) =>
    root(
      Array.from(
        { length: levels },
        (_, i) => `<mask id="g${i + 1}">${part.replace("#", `#g${i}`).repeat(10)}</mask>`,
      ).join(""),
    );
  const [copy, masked] = ['<use href="#"/>', '<path mask="url(#)"/>'];
  const drawn = await draw(
    tenfold(copy, 3),
    tenfold(copy, 9),
    tenfold(masked, 9),
    root('<g id="a"><use href="#a"/></g>'),
  );
  // Counts the references that are left: 3 * 10 in the small drawing, none in the deep ones or in
  // the group that contains itself.
  expect(drawn.map((html) => html.split("#").length - 1)).toEqual([30, 0, 0, 0]);
});

test("A drawing stays one drawing with words of a page in it, leads nowhere, and can be shown smaller", async () => {
  // A <sub> within an SVG ends the drawing when HTML is parsed, so only its text may stay. The
  // view box comes from width and height, with "600px" read as 600; without one the content
  // wouldn't shrink along with the drawing.
  const [html] = await draw(
    '<svg xmlns="http://www.w3.org/2000/svg" width="600px" height="400"><text>H<sub>2</sub>O</text><a href="#a"><path/></a></svg>',
  );
  expect(html).toBe(
    '<svg xmlns="http://www.w3.org/2000/svg" width="600px" height="400" viewBox="0 0 600 400"><text>H2O</text><a><path></path></a></svg>',
  );
});

test("Drawings with the same names in them keep their own colours", async () => {
  const coloured = (colour: string) =>
    root(
      `<defs><linearGradient id="g"><stop stop-color="${colour}"/></linearGradient></defs><rect fill="url( '#g' )" width="9" height="9"/><use href="#g"/>`,
    );
  await draw(coloured("red"), coloured("blue"), coloured("blue"));
  const paints = await page.evaluate(() =>
    [...document.querySelectorAll("#drawings rect")].map((rect) => {
      const id = /#([^)"]+)/.exec(rect.getAttribute("fill")!)![1];
      // Finds the first element with this id in the whole page. If the names were left as they
      // are, the second and third drawing would get the red gradient of the first. The third is
      // the same markup as the second and still needs names of its own.
      const gradient = document.getElementById(id)!;
      const isOwn = gradient.closest("svg") === rect.closest("svg");
      return [isOwn, gradient.firstElementChild!.getAttribute("stop-color")];
    }),
  );
  expect(paints).toEqual([
    [true, "red"],
    [true, "blue"],
    [true, "blue"],
  ]);
});

// What counts is the shape that covers the view box: a square of 1 scaled by nine does, one of 5
// by 5 doesn't. Shapes without a fill are black, so the light case also has a dark shape, but a
// small one.
test.each([
  ["dark", '<rect width="9" height="9" fill="#123"/><text fill="white">a</text>', true],
  [
    "dark by a gradient, and moved",
    '<defs><linearGradient id="g"><stop stop-color="black"/></linearGradient></defs><g transform="scale(9)"><path d="M0 0H1V1H0z" fill="url(#g)"/></g>',
    true,
  ],
  ["light", '<rect width="9" height="9" fill="#fed"/><rect width="2" height="2"/>', false],
  ["only partly covered", '<rect width="5" height="5"/>', false],
])("Knows a ground that is %s", async (_, content, isDark) => {
  await draw(root(content));
  const isMarked = await page.evaluate(() => {
    const place = document.querySelector<HTMLElement>("#drawings > div")!;
    window.tools.markDarkGround(place);
    return place.querySelector("svg")!.hasAttribute("data-is-dark");
  });
  expect(isMarked).toBe(isDark);
});

// XML knows only five names such as &amp; by itself, and &nbsp; is none of them. The last case
// expects no particular failure, only that nothing comes back.
test.each([
  ["a name that XML doesn't know", root("<text>Na&nbsp;Cl</text>"), { reason: "invalid-xml", line: 1 }],
  ["no drawing", "<p xmlns='http://www.w3.org/1999/xhtml'>No</p>", { reason: "missing-svg-root" }],
  ["a root with a name of its own", '<s:svg xmlns:s="http://www.w3.org/2000/svg"><s:rect/></s:svg>', undefined],
])("Refuses %s", async (_, markup, failure) => {
  const result = await page.evaluate((given) => {
    // The callback has to run in the page, so what it is told is kept here and returned with the
    // result.
    let told: unknown;
    const svg = window.tools.toSafeSvg(given, { onError: (failure) => (told = failure) });
    return { svg, told };
  }, markup);
  expect(result.svg).toBeUndefined();
  if (failure) expect(result.told).toMatchObject(failure);
});

test("Numbers the parts of a figure that are drawn", async () => {
  // The circle is only defined, not drawn, and gets no number. The group comes before its own
  // paths, and its "title" gives way to "e1".
  const figure = root(
    '<defs><circle r="1"/></defs><g data-v="title"><path d="M0 0L1 1"/><path d="M0 0L2 2"/></g><text>a</text>',
  );
  const svg = await page.evaluate((given) => window.tools.toSafeSvg(given, { hasNumberedParts: true })!, figure);
  expect(svg.match(/<\w+[^>]*data-v="\w+"/g)!.map((tag) => tag.replace(/^<(\w+).*"(\w+)"$/, "$1 $2"))).toEqual([
    "g e1",
    "path e2",
    "path e3",
    "text e4",
  ]);
});

test("A sketch is read even as models write it down in a hurry", async () => {
  // Unlike toSafeSvg above, this accepts &nbsp; and a root without a namespace. A reference within
  // the sketch stays, while the outside address, the style and the image go. Text without a
  // drawing comes back unchanged.
  const clean = (markup: string) => page.evaluate((given) => window.tools.cleanSketchMarkup(given), markup);
  const sketch = await clean(
    ' <svg width="9"><rect fill="url(#g)" stroke="url(https://a.example)" style="fill:red"/><image href="x"/><text>Na&nbsp;Cl</text></svg>',
  );
  expect(sketch).toMatch(/^<svg xmlns="http:\/\/www\.w3\.org\/2000\/svg" width="9"><rect fill="url\(#g\)"\s*\/?>/);
  expect(sketch).not.toMatch(/a\.example|style|image/);
  expect(await clean("no drawing")).toBe("no drawing");
});

/** Two boards, with the tutor at the second one. Answers where the surface lies after each drag, and whether it still follows. */
const dragOnBoard = (drags: readonly { on: string; pointerType: string }[]) =>
  page.evaluate((given) => {
    document.getElementById("drawings")!.innerHTML = `
      <div style="position: relative; width: 600px; height: 400px; overflow: clip">
        <div style="position: absolute; display: flex; gap: 100px; transform-origin: 0 0">
          <div data-board-key="first" style="width: 400px; height: 300px">a</div>
          <div data-board-key="second" style="width: 400px">
            <p>b</p>
            <div data-whiteboard-card><i>c</i><textarea></textarea>
              <pre style="height: 20px; overflow: auto">d<br><br><br><br></pre></div>
          </div>
        </div>
      </div>`;
    const viewport = document.querySelector<HTMLElement>("#drawings > div")!;
    const surface = viewport.firstElementChild as HTMLElement;
    // Only a pointer of the system can be captured.
    viewport.setPointerCapture = () => {};
    return given.map(({ on, pointerType }) => {
      let isFollowing = true;
      const camera = new window.tools.WhiteboardCamera(viewport, surface, (follows) => (isFollowing = follows));
      camera.comeTo("second", true);
      // The e of the matrix is the shift to the right in pixels. The second board may already be
      // shifted when the drag begins, so only the difference counts.
      const before = new DOMMatrix(surface.style.transform).e;
      const act = (type: string, clientX: number) =>
        surface
          .querySelector(`[data-board-key=second] ${on}`)!
          .dispatchEvent(new PointerEvent(type, { bubbles: true, pointerId: 7, pointerType, clientX, clientY: 9 }));
      act("pointerdown", 100);
      act("pointermove", 130);
      const moved = new DOMMatrix(surface.style.transform).e - before;
      act("pointerup", 130);
      camera.fitAgain();
      // After the hand has let go, fitting again must not change the place: neither where the drag
      // moved the surface nor where it left it alone.
      const stays = new DOMMatrix(surface.style.transform).e - before === moved;
      camera.dispose();
      return { on, pointerType, moved, isFollowing, stays };
    });
  }, drags);

test("A hand takes the board over, except where it presses something else, and then nothing moves it back", async () => {
  // The pointer goes 30 pixels to the right, and the last number is how far the surface goes with
  // it. On the words of a card only touch moves it; the text field and the <pre>, which scrolls by
  // itself, keep even touch for themselves.
  const cases = [
    ["p", "mouse", 30],
    ["i", "mouse", 0],
    ["i", "touch", 30],
    ["textarea", "touch", 0],
    ["pre", "touch", 0],
  ] as const;
  const expected = cases.map(([on, pointerType, moved]) => ({
    ...{ on, pointerType, moved, isFollowing: moved === 0 },
    stays: true,
  }));
  expect(await dragOnBoard(cases.map(([on, pointerType]) => ({ on, pointerType })))).toEqual(expected);
});
