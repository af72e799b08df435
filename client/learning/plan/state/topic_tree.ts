import type {
  CarriedBulletMastery,
  LearnPdfSection,
  TopicMastery,
  TopicProgressNode,
} from "#client/records/learning_source.ts";
import { citedBulletTextOf, getHeaderLevel, titleOfHeader } from "../outline/outline_lines.ts";

/**
 * The topics of a section are the headings of its outline. Only leaves are practised and mastered: a bullet that stands
 * above the first of several subheadings counts for the first of them.
 */

const newTopic = (title: string): TopicProgressNode => ({
  title,
  subtopics: [],
  quiz_mastery: "not_practiced",
  flashcard_mastery: "not_practiced",
  quiz_history: [],
  skipped: false,
  didRead: false,
});

export function buildTopicTree(outlineText: readonly string[]): TopicProgressNode {
  return walkOutline(outlineText).tree;
}

/** That of the section, made from its outline where it has none yet. */
export const topicTreeOf = (section: Pick<LearnPdfSection, "outlineText" | "topicProgressTree">): TopicProgressNode =>
  section.topicProgressTree ?? buildTopicTree(section.outlineText);

interface OutlineLine {
  line: string;
  /** What a bullet says that counts. */
  text?: string;
  /** Of the leaf that it counts for, "" where there are no headings. A heading has its own. */
  topicPath: string;
}

export function listOutlineLines(outlineText: readonly string[]): OutlineLine[] {
  const { tree, lines } = walkOutline(outlineText);
  const pathsByTopic = pathsOfTopics(tree);
  return lines.map(({ line, text, topic }) => {
    let counted = topic;
    while (text && counted.subtopics.length > 0) counted = counted.subtopics[0]!;
    return { line, text, topicPath: pathsByTopic.get(counted) ?? "" };
  });
}

export interface OutlineBullet {
  /** As prompts cite it. */
  number: number;
  text: string;
  topicPath: string;
}

export const listOutlineBullets = (outlineText: readonly string[]): OutlineBullet[] =>
  listOutlineLines(outlineText)
    .flatMap(({ text, topicPath }) => (text ? { text, topicPath } : []))
    .map((bullet, index) => ({ ...bullet, number: index + 1 }));

/** By the number of the bullet. */
export function mapOutlineBulletsToTopicNodes(
  outlineText: readonly string[],
  tree: TopicProgressNode,
  { leaveOutSkipped = false } = {},
): Map<number, TopicProgressNode> {
  const topicsByPath = new Map(
    listTopics(tree, { withSkipped: !leaveOutSkipped }).map(({ path, topic }) => [path, topic]),
  );
  return new Map(
    listOutlineBullets(outlineText).flatMap(({ number, topicPath }) => {
      const topic = topicsByPath.get(topicPath);
      return topic ? [[number, topic]] : [];
    }),
  );
}

/** The bullets of topics that the person has skipped. */
export function skippedBulletsOf(section: Pick<LearnPdfSection, "outlineText" | "topicProgressTree">): Set<number> {
  const skipped = getSkippedPaths(topicTreeOf(section));
  const bullets = skipped.size > 0 ? listOutlineBullets(section.outlineText) : [];
  return new Set(bullets.flatMap(({ number, topicPath }) => (isUnderPath(topicPath, skipped) ? [number] : [])));
}

/** "1", and "1.2" below it, of every topic but the root. */
export function pathsOfTopics(tree: TopicProgressNode): Map<TopicProgressNode, string> {
  const paths = new Map<TopicProgressNode, string>();
  const add = (parent: TopicProgressNode, prefix: string) => {
    for (const [index, topic] of parent.subtopics.entries()) {
      paths.set(topic, `${prefix}${index + 1}`);
      add(topic, `${prefix}${index + 1}.`);
    }
  };
  add(tree, "");
  return paths;
}

/** Whether the topic or one above it is among them. */
export function isUnderPath(path: string, paths: ReadonlySet<string>): boolean {
  const names = path.split(".");
  return names.some((_, index) => paths.has(names.slice(0, index + 1).join(".")));
}

export function getSkippedPaths(tree: TopicProgressNode): Set<string> {
  return new Set([...pathsOfTopics(tree)].flatMap(([topic, path]) => (topic.skipped ? [path] : [])));
}

export interface TopicEntry {
  path: string;
  topic: TopicProgressNode;
}

/** The leaves, without those that are skipped or stand below a skipped one. */
export function listTopics(tree: TopicProgressNode, { withSkipped = false } = {}): TopicEntry[] {
  const skipped = withSkipped ? new Set<string>() : getSkippedPaths(tree);
  return [...pathsOfTopics(tree)].flatMap(([topic, path]) =>
    topic.subtopics.length > 0 || isUnderPath(path, skipped) ? [] : [{ path, topic }],
  );
}

export const areAllTopicsSkipped = (tree: TopicProgressNode): boolean =>
  tree.subtopics.length > 0 && listTopics(tree).length === 0;

/** The same tree with some of its topics changed. */
export function changeTopics(
  tree: TopicProgressNode,
  change: (topic: TopicProgressNode, path: string) => TopicProgressNode,
): TopicProgressNode {
  const visit = (parent: TopicProgressNode, prefix: string): TopicProgressNode => ({
    ...parent,
    subtopics: parent.subtopics.map((topic, index) =>
      change(visit(topic, `${prefix}${index + 1}.`), `${prefix}${index + 1}`),
    ),
  });
  return visit(tree, "");
}

/** How a bullet is found again in another outline of the same source. */
export const bulletKeyOf = (text: string): string => text.toLowerCase().replace(/[^\p{L}\p{N}]/gu, "");

/** What the section's bullets have come to, to be kept while its plan is made anew. */
export function getBulletMastery(section: LearnPdfSection): CarriedBulletMastery[] {
  const topics = mapOutlineBulletsToTopicNodes(section.outlineText, topicTreeOf(section));
  return listOutlineBullets(section.outlineText).flatMap(({ number, text }) => {
    const { quiz_mastery = "not_practiced", flashcard_mastery = "not_practiced" } = topics.get(number) ?? {};
    if (quiz_mastery === "not_practiced" && flashcard_mastery === "not_practiced") return [];
    return [{ key: bulletKeyOf(text), quiz_mastery, flashcard_mastery }];
  });
}

/** A topic is as good as the weakest of its bullets. */
export function withCarriedMastery(
  section: LearnPdfSection,
  carried: readonly CarriedBulletMastery[],
): LearnPdfSection {
  if (carried.length === 0) return section;
  const masteryByKey = new Map(carried.map((entry) => [entry.key, entry]));
  const bullets = listOutlineBullets(section.outlineText);
  const tree = changeTopics(topicTreeOf(section), (topic, path) => {
    const own = bullets
      .filter(({ topicPath }) => topicPath === path)
      .map(({ text }) => masteryByKey.get(bulletKeyOf(text)));
    if (own.length === 0) return topic;
    const weakest = (field: "quiz_mastery" | "flashcard_mastery"): TopicMastery => {
      const all = own.map((entry) => entry?.[field] ?? "not_practiced");
      return all.includes("got_wrong") ? "got_wrong" : all.includes("not_practiced") ? "not_practiced" : "got_right";
    };
    return { ...topic, quiz_mastery: weakest("quiz_mastery"), flashcard_mastery: weakest("flashcard_mastery") };
  });
  return { ...section, topicProgressTree: tree };
}

function walkOutline(outlineText: readonly string[]) {
  const tree = newTopic("");
  const open = [{ level: 0, topic: tree }];
  const lines = outlineText.map((line) => {
    const level = getHeaderLevel(line);
    const title = level > 0 && titleOfHeader(line);
    if (title) {
      while (open.at(-1)!.level >= level) open.pop();
      const topic = newTopic(title);
      open.at(-1)!.topic.subtopics.push(topic);
      open.push({ level, topic });
    }
    const text = title ? undefined : citedBulletTextOf(line);
    return { line, text, topic: open.at(-1)!.topic };
  });
  return { tree, lines };
}
