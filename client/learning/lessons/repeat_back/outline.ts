import { translate } from "#client/runtime/translate.ts";

/*
 * What a student has said of a section in their own words, as an outline. Each function makes the next one; a backend turns speech into
 * edits and gives the marks.
 */

export type BulletMark = "right" | "almost" | "wrong";

interface NodeOfOutline {
  /** "b" or "q" and a number that is never used again. */
  id: string;
  /** From 1 in the order of the prepared topics; 0 for whatever fits none. */
  topic: number;
  parent?: string;
  text: string;
  createdAt: number;
}

export interface OutlineBullet extends NodeOfOutline {
  kind: "bullet";
  /** Skipped. */
  hidden?: boolean;
  mark?: BulletMark;
  /** As the source has it, and where. */
  fix?: string;
  page?: number;
  /** Why the mark. */
  explanation?: string;
  wrongParts?: readonly string[];
  rightParts?: readonly string[];
  /** Said anew after it was marked, and what it was before. */
  revised?: boolean;
  wrongText?: string;
  tries?: readonly string[];
  /** The student was asked to say it again. */
  retry?: boolean;
  answerShown?: boolean;
}

export interface OutlineQuestion extends NodeOfOutline {
  kind: "question";
  /** The bullet that it asks to say again, or the point that it asks about. */
  fixFor?: string;
  point?: string;
  hint?: string;
  check: number;
  answered?: boolean;
}

export type FeynmanOutlineNode = OutlineBullet | OutlineQuestion;

export interface RepeatBackPreparation {
  topics: readonly { title: string }[];
  /** What the explanation should cover. */
  targets: readonly { topic: string; point: string; question: string; hint?: string }[];
  /** Made here, until the backend's own comes. */
  fallback?: boolean;
}

export interface FeynmanOutline {
  turns: readonly { id: number; text: string }[];
  /** The last turn that the writer has whole, and how much of the next one. */
  writtenThrough: number;
  writtenOffset?: number;
  nodes: readonly FeynmanOutlineNode[];
  nextId: number;
  checks: number;
  /** What was written by saving it, by note. */
  notes?: { zibId: string; texts: Readonly<Record<string, string>> };
  preparation?: RepeatBackPreparation;
  /** Stands in the field, and is not said yet. */
  typed?: string;
}

export const emptyOutline: FeynmanOutline = { turns: [], writtenThrough: 0, nodes: [], nextId: 1, checks: 0 };

export const isBullet = (node: FeynmanOutlineNode): node is OutlineBullet => node.kind === "bullet";
export const isQuestion = (node: FeynmanOutlineNode): node is OutlineQuestion => node.kind === "question";
export const isOpenQuestion = (node: FeynmanOutlineNode): node is OutlineQuestion => isQuestion(node) && !node.answered;
export const isVisibleBullet = (node: FeynmanOutlineNode): node is OutlineBullet => isBullet(node) && !node.hidden;
/** A point that is skipped takes with it all that hangs below it. */
export function isBelowSkipped({ parent }: FeynmanOutlineNode, nodes: readonly FeynmanOutlineNode[]): boolean {
  const above = nodes.find(({ id }) => id === parent);
  return !!above && ((isBullet(above) && above.hidden === true) || isBelowSkipped(above, nodes));
}
const tidy = (text: string) => text.replace(/\s+/g, " ").trim();

export function addTurn(outline: FeynmanOutline, text: string): FeynmanOutline {
  const id = (outline.turns.at(-1)?.id ?? 0) + 1;
  return { ...outline, turns: [...outline.turns, { id, text }] };
}

/** It was no part of the explanation. Its number stays taken. */
export const withoutTurn = (outline: FeynmanOutline, id: number): FeynmanOutline => ({
  ...outline,
  turns: outline.turns.map((turn) => (turn.id === id ? { id, text: "" } : turn)),
});

/**
 * A plan that has come. Who has begun to speak keeps the points of an earlier one; those that stood in for it give way, with what was asked
 * for them and not answered. What was said stays below its topic.
 */
export function withPlan(outline: FeynmanOutline, plan: RepeatBackPreparation): FeynmanOutline {
  const { preparation: before, turns } = outline;
  if (!before || turns.length === 0) return { ...outline, preparation: plan };
  if (before.targets.length > 0 && (!before.fallback || plan.fallback)) return outline;
  const added = plan.topics.filter(({ title }) => !before.topics.some((topic) => topic.title === title));
  const isUnanswered = (node: FeynmanOutlineNode) =>
    isOpenQuestion(node) && node.point !== undefined && !outline.nodes.some(({ parent }) => parent === node.id);
  return {
    ...outline,
    nodes: outline.nodes.filter((node) => !isUnanswered(node)),
    preparation: { ...plan, topics: [...before.topics, ...added] },
  };
}

/** The plan of a whole section also has points and topics that other parts of the lesson teach. */
export function onlyTaught(
  { topics, targets }: RepeatBackPreparation,
  isTaught: (point: string) => boolean,
): RepeatBackPreparation {
  const own = targets.filter(({ point }) => isTaught(point));
  const isAsked = (title: string, about: typeof targets) => about.some(({ topic }) => topic === title);
  return { topics: topics.filter(({ title }) => isAsked(title, own) || !isAsked(title, targets)), targets: own };
}

/** Older outlines ask for a point with its own words, which gives the answer. */
export function withoutToldPoints(outline: FeynmanOutline): FeynmanOutline {
  const { nodes, preparation } = outline;
  const told = new Set(
    preparation?.targets.filter(({ point, question }) => point === question).map(({ point }) => point),
  );
  if (!preparation || told.size === 0) return outline;
  return {
    ...outline,
    preparation: { ...preparation, targets: preparation.targets.filter(({ point }) => !told.has(point)) },
    // Those that are answered have lines below them.
    nodes: nodes.filter((node) => !isQuestion(node) || node.answered || !told.has(node.point ?? "")),
  };
}

const CONTEXT_LENGTH = 3000;

/** The next piece of speech for the writer, what came before it, and where it ends. */
export function takeUnwrittenSpeech(outline: FeynmanOutline, budget: number) {
  const { turns, writtenThrough, writtenOffset = 0 } = outline;
  const pending = turns.filter(({ id }) => id > writtenThrough);
  let newSpeech = "";
  let place = { writtenThrough, writtenOffset };
  for (const { id, text } of pending) {
    const separator = newSpeech === "" ? "" : " ";
    const rest = text.slice(place.writtenOffset);
    if (rest !== "") {
      const taken = withoutHalfSign(rest.slice(0, Math.max(0, budget - newSpeech.length - separator.length)), rest);
      if (taken === "") break;
      newSpeech += separator + taken;
      if (taken.length < rest.length) {
        place = { ...place, writtenOffset: place.writtenOffset + taken.length };
        break;
      }
    }
    place = { writtenThrough: id, writtenOffset: 0 };
  }
  const written = turns.filter(({ id }) => id <= writtenThrough).slice(-2);
  const begun = writtenOffset > 0 ? [pending[0].text.slice(0, writtenOffset)] : [];
  const pieces = [...written.map(({ text }) => text), ...begun].map((text) => text.slice(-CONTEXT_LENGTH));
  return { newSpeech, previousSpeech: pieces.join(" ").slice(-CONTEXT_LENGTH), ...place };
}

/** Signs outside the basic plane are two units long. */
function withoutHalfSign(taken: string, rest: string): string {
  const isCut = taken.length < rest.length && /[\uD800-\uDBFF]$/.test(taken);
  return isCut ? taken.slice(0, -1) : taken;
}

/** What is said from now on is another line: whoever has read the answer has not known it. */
export const withAnswerShown = (outline: FeynmanOutline, id: string): FeynmanOutline => ({
  ...outline,
  nodes: outline.nodes.map((node) => (node.id === id && isBullet(node) ? { ...node, answerShown: true } : node)),
});

export interface OutlineEdits {
  add: readonly { topic?: number; under?: string; text: string }[];
  remove: readonly string[];
  edit: readonly { id: string; text: string }[];
}

export function applyOutlineEdits(outline: FeynmanOutline, edits: OutlineEdits, now: number): FeynmanOutline {
  const topicCount = outline.preparation?.topics.length ?? 0;
  const removed = new Set(
    outline.nodes
      .filter((node) => edits.remove.includes(node.id) && isBullet(node) && !node.answerShown)
      .map(({ id }) => id),
  );
  let nodes = outline.nodes.filter(({ id, parent }) => !removed.has(id) && !(parent && removed.has(parent)));
  const additions = [...edits.add];
  for (const { id, text: given } of edits.edit) {
    const text = tidy(given);
    const node = nodes.find((each) => each.id === id);
    if (!node || !text || text === node.text) continue;
    // A question stays as it is: this is its answer. So does a line whose answer was shown: this answers what asks for it again.
    const asksAgain = nodes.find((each) => isOpenQuestion(each) && each.fixFor === id);
    if (!isBullet(node) || node.answerShown) additions.push({ topic: node.topic, under: asksAgain?.id ?? id, text });
    else nodes = nodes.map((each) => (each === node ? withNewText(node, text, now) : each));
  }
  let { nextId } = outline;
  for (const { topic: given = 0, under, text: raw } of additions) {
    const text = tidy(raw);
    if (!text) continue;
    const named = nodes.find(({ id }) => id === under);
    // Two levels are enough.
    const anchor = named && isBullet(named) && named.parent ? nodes.find(({ id }) => id === named.parent) : named;
    const topic = anchor?.topic ?? (given >= 0 && given <= topicCount ? given : 0);
    const isSame = (node: FeynmanOutlineNode) => node.topic === topic && node.text.toLowerCase() === text.toLowerCase();
    if (nodes.some((node) => isVisibleBullet(node) && isSame(node))) continue;
    const bullet: OutlineBullet = { id: `b${nextId++}`, kind: "bullet", topic, text, createdAt: now };
    nodes = [...nodes, anchor ? { ...bullet, parent: anchor.id } : bullet];
  }
  return { ...outline, nodes, nextId };
}

/** What was said of a mistake stays on screen until the next check. */
function withNewText(bullet: OutlineBullet, text: string, now: number): OutlineBullet {
  const { mark, retry, ...kept } = bullet;
  if (mark === "almost" || mark === "wrong") {
    const tries = [...(bullet.tries ?? []), bullet.text];
    return { ...kept, text, revised: true, wrongText: bullet.text, tries, createdAt: now };
  }
  const { fix, page, explanation, wrongParts, rightParts, ...plain } = kept;
  return { ...plain, text };
}

export interface GradedBullets {
  marks: readonly ({ id: string; mark: BulletMark } & Partial<
    Pick<OutlineBullet, "fix" | "page" | "explanation" | "wrongParts" | "rightParts">
  >)[];
  /** Points that were said. */
  covered: readonly string[];
}

/** The marks of a check, and the questions that follow from them. */
export function applyGrades(outline: FeynmanOutline, { marks, covered }: GradedBullets, now: number): FeynmanOutline {
  const markById = new Map(marks.map((mark) => [mark.id, mark]));
  const marked = outline.nodes.map((node): FeynmanOutlineNode => {
    const given = isVisibleBullet(node) ? markById.get(node.id) : undefined;
    return given ? ({ ...node, ...given, kind: "bullet", retry: false } as OutlineBullet) : node;
  });
  const isAnswered = ({ id, point }: OutlineQuestion) =>
    point !== undefined &&
    (covered.includes(point) || marked.some((node) => isBullet(node) && node.parent === id && node.mark === "right"));
  const nodes = marked.map((node) => (isQuestion(node) && isAnswered(node) ? { ...node, answered: true } : node));
  const checked = { ...outline, nodes, checks: outline.checks + 1 };
  return addPointQuestions(addFixQuestions(checked, now), covered, now);
}

const needsFix = (node: FeynmanOutlineNode | undefined) =>
  !!node && isVisibleBullet(node) && (node.mark === "wrong" || node.retry === true);

function addFixQuestions(outline: FeynmanOutline, now: number): FeynmanOutline {
  const { nodes } = outline;
  const closed = nodes.map((node): FeynmanOutlineNode => {
    if (!isQuestion(node) || !node.fixFor || node.answered) return node;
    const isAnswered = nodes.some((each) => isVisibleBullet(each) && each.parent === node.id && each.mark === "right");
    const isOpen = needsFix(nodes.find(({ id }) => id === node.fixFor)) && !isAnswered;
    return isOpen ? node : { ...node, answered: true };
  });
  let asked: FeynmanOutline = { ...outline, nodes: closed };
  for (const node of closed) {
    const hasQuestion = closed.some((each) => isQuestion(each) && each.fixFor === node.id);
    if (isBullet(node) && needsFix(node) && !hasQuestion) asked = withFixQuestion(asked, node, now);
  }
  return asked;
}

function withFixQuestion(outline: FeynmanOutline, { id, topic }: OutlineBullet, now: number): FeynmanOutline {
  const question: OutlineQuestion = {
    ...{ id: `q${outline.nextId}`, kind: "question", topic, parent: id, fixFor: id },
    ...{ text: translate("Say this part again, correctly."), check: outline.checks, createdAt: now },
  };
  return { ...outline, nodes: [...outline.nodes, question], nextId: outline.nextId + 1 };
}

const MOST_OPEN_QUESTIONS = 2;

/** Each point is asked about once, and never more than two of a topic at a time. */
function addPointQuestions(outline: FeynmanOutline, covered: readonly string[], now: number): FeynmanOutline {
  const { topics, targets } = outline.preparation ?? { topics: [], targets: [] };
  const nodes = [...outline.nodes];
  let { nextId } = outline;
  for (const { topic: title, point, question, hint } of targets) {
    const topic = topics.findIndex((each) => each.title === title) + 1;
    const questions = nodes.filter(isQuestion);
    const open = questions.filter((each) => each.point && !each.answered && each.topic === topic);
    const isAsked = questions.some((each) => each.point === point) || open.some(({ text }) => text === tidy(question));
    if (covered.includes(point) || isAsked || open.length >= MOST_OPEN_QUESTIONS) continue;
    nodes.push({
      ...{ id: `q${nextId++}`, kind: "question", topic, text: tidy(question), point },
      ...{ check: outline.checks, createdAt: now },
      ...(hint && { hint: tidy(hint) }),
    });
  }
  return { ...outline, nodes, nextId };
}

/** An "almost" that the student wants to say better. */
export function retryAlmostBullet(outline: FeynmanOutline, id: string, now: number): FeynmanOutline {
  const bullet = outline.nodes.find((node) => node.id === id);
  if (!bullet || !isBullet(bullet) || bullet.mark !== "almost") return outline;
  const nodes = outline.nodes.map((node): FeynmanOutlineNode => {
    if (node === bullet) return { ...bullet, retry: true, createdAt: now };
    return isQuestion(node) && node.fixFor === id ? { ...node, answered: false, check: outline.checks } : node;
  });
  const hasQuestion = nodes.some((node) => isQuestion(node) && node.fixFor === id);
  return hasQuestion ? { ...outline, nodes } : withFixQuestion({ ...outline, nodes }, bullet, now);
}

/** Pieces of a text, of which those that a phrase names stand out. */
export function splitHighlightRuns(text: string, phrases: readonly string[] = []) {
  const lower = text.toLowerCase();
  const spans: { start: number; end: number }[] = [];
  for (const phrase of phrases.map((each) => each.trim().toLowerCase())) {
    // Nearly all of it marked says nothing.
    if (!phrase || phrase.length >= 0.9 * text.length) continue;
    for (let start = lower.indexOf(phrase); start >= 0; start = lower.indexOf(phrase, start + 1)) {
      const end = start + phrase.length;
      if (spans.some((span) => start < span.end && end > span.start)) continue;
      spans.push({ start, end });
      break;
    }
  }
  let at = 0;
  const runs = spans
    .sort((a, b) => a.start - b.start)
    .flatMap(({ start, end }) => {
      const pieces = [
        { text: text.slice(at, start), isMarked: false },
        { text: text.slice(start, end), isMarked: true },
      ];
      at = end;
      return pieces;
    });
  return [...runs, { text: text.slice(at), isMarked: false }].filter((run) => run.text !== "");
}

/** The one that the tutor's lines name, in their language. */
const wordForGoingOn = () =>
  translate("Say “continue” to go on, or ask me a question.")
    .match(/[“„«»"](.+?)[”“»«"]/)?.[1]
    ?.toLowerCase();

/** An answer may have them, too: "Next the blood flows into the lungs." */
const GOING_ON =
  /^(?:(?:ok|okay|yes|yeah|yep|well|so|good|great|alright|right|sure|thanks|thank|you|please|let's|lets|us|i'm|i|am|we|we're|want|like|to|go|going|on|ahead|move|moving|keep|continue|next|skip|done|finished|that's|that|this|it|all|the|one|question|questions|point|part|topic|step|know|now|then|and|for|me|just|my)(?: |$))+$/;

/** What an utterance is for. "unclear" is for a model to tell. */
export function routeFeynmanUtterance(text: string): "goOn" | "question" | "unclear" {
  const light = text
    .toLowerCase()
    .replace(/[“”"’]/g, "'")
    .trim();
  const plain = light
    .replace(/[.!,;:]/g, " ")
    .replace(/\s+/g, " ")
    .trim();
  if (plain === wordForGoingOn()) return "goOn";
  const isQuestionLike = /\b(what|why|how|when|where|who|which|whose|can|could|does|do|is|are|should|would)\b/.test(
    plain,
  );
  const isNegated = /\b(not|don't|no|never|wait|stop)\b/.test(plain);
  const goesOn =
    GOING_ON.test(plain) &&
    /\b(next|continue|go on|move on|keep going|skip|let's go|i'm done|that's it|that's all)\b/.test(plain);
  const isShort = plain.split(" ").length <= 8;
  if (!light.endsWith("?") && !isQuestionLike && isShort && !isNegated && goesOn) return "goOn";
  return light.endsWith("?") && isQuestionLike ? "question" : "unclear";
}
