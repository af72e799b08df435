import { isBuiltInPowerupCode } from "#client/model/powerups/registry.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { SearchQuery, SearchQueryExpression } from "#client/records/search_query.ts";
import { FieldType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { LazyKeyedMap } from "#client/runtime/values/lazy_keyed_map.ts";
import { type KindTest, ZibMark } from "#client/storage/tinygraph/core/zib_kinds.ts";
import { LinkType } from "#client/storage/tinygraph/graph_codes.ts";
import { hasMark } from "#client/storage/tinygraph/queries/kind_tests.ts";
import { slotOfPropertyChild } from "#client/storage/tinygraph/queries/tree.ts";
import { documentsIn } from "#client/storage/tinygraph/queries/visibility.ts";
import type { TinyGraph } from "#client/storage/tinygraph/tiny_graph.ts";

/** A list of notes that may match. Those that have to be looked for in texts are the last choice. */
interface Source {
  size: number;
  read(): readonly number[] | Promise<Iterable<number>>;
}

export interface CandidateOptions {
  /** Notes that may hold a text. */
  findText(condition: SearchQuery, text: string): Promise<ReadonlySet<number>>;
  onlyDirectTags?: boolean;
}

/**
 * Where to look for matches, so that few notes have to be tested. A condition such as "in document" only narrows down what
 * others find, and so does any negation: a query of nothing else has no candidates.
 */
export class QueryCandidates {
  constructor(
    private readonly index: TinyGraph,
    private readonly options: CandidateOptions,
  ) {}

  /** By number, which is about the order in which the notes were made. */
  async of(query: SearchQuery): Promise<number[]> {
    if (asksForCardsOnly(query)) return this.everyZib();
    const sources = this.bestSource(query) ?? joined(this.namedSources(query));
    const { graph } = this.index;
    // Properties of the older form stand for their parents.
    const ownerOf = (zib: number) =>
      (hasMark(graph.kind(zib), ZibMark.POWERUP_PROPERTY) && graph.forest.parent[zib]) || zib;
    return [...new Set(Array.from(await sources.read(), ownerOf))].sort((one, other) => one - other);
  }

  /** Whether whatever matches is among them. Else only what a condition has found by itself counts. */
  holdAllMatches(query: SearchQuery): boolean {
    return asksForCardsOnly(query) || this.bestSource(query) !== undefined;
  }

  /** Holds every match. Nothing when one condition alone can't say where they are. */
  private bestSource(query: SearchQuery): Source | undefined {
    if (query.exp === "Expression") return this.completeSource(query);
    if (query.exp === "Or") {
      const sources = query.exps.map((child) => this.bestSource(child));
      return sources.every((source) => source !== undefined) ? joined(sources) : undefined;
    }
    if (query.exp !== "And") return undefined;
    const sources = query.exps.map((child) => this.bestSource(child)).filter((source) => source !== undefined);
    if (sources.length === 0) return undefined;
    const narrowing = query.exps.map((child) => this.rowsWithOption(child)).filter((source) => source !== undefined);
    return [...sources, ...narrowing].reduce((best, source) => (source.size < best.size ? source : best));
  }

  private completeSource(query: SearchQueryExpression): Source | undefined {
    // Notes inherit references from above: those that refer themselves are not all.
    const inheritsMatches = query.refType === "Reference" || query.refType === "Connection";
    return inheritsMatches ? undefined : this.sourceOf(query);
  }

  /** What each condition finds for itself, wherever it stands. */
  private namedSources(query: SearchQuery): Source[] {
    switch (query.exp) {
      case "And":
      case "Or":
        return query.exps.flatMap((child) => this.namedSources(child));
      case "Not":
      case "GetCardInfo":
        return this.namedSources(query.exp1);
      case "GetSlot":
        return this.namedSources(query.exps);
      default:
        return [this.sourceOf(query)].filter((source) => source !== undefined);
    }
  }

  private sourceOf(query: SearchQueryExpression): Source | undefined {
    const { graph } = this.index;
    switch (query.refType) {
      case "Reference":
      case "Tag":
      case "TagWithoutInheritance":
      case "Portal":
      case "Connection": {
        const zib = this.numberOf(query.zibId);
        if (!query.zibId) return undefined;
        const { refType } = query;
        const isConnection = refType === "Connection";
        return given([
          ...(refType === "Reference" || isConnection ? this.referringTo(zib) : []),
          ...(refType === "Tag" || isConnection ? this.instancesOf(zib, !this.options.onlyDirectTags) : []),
          ...(refType === "TagWithoutInheritance" ? this.instancesOf(zib, false) : []),
          ...((refType === "Portal" || isConnection) && graph.zibs.isPresent(zib)
            ? documentsIn(graph, zib, false)
            : []),
        ]);
      }
      case "HasPowerup":
      case "HasPowerupSlotValue":
        return query.powerupCode ? given(this.withPowerup(query.powerupCode)) : undefined;
      case "Text": {
        const text = soughtText(query);
        return text ? { size: Number.POSITIVE_INFINITY, read: () => this.options.findText(query, text) } : undefined;
      }
      default:
        return undefined;
    }
  }

  /** A table narrowed to one option of a column is found from the option's side. */
  private rowsWithOption(query: SearchQuery): Source | undefined {
    if (query.exp !== "GetSlot" || query.exps.exp !== "Expression") return undefined;
    const { refType } = query.exps;
    if (refType !== "MultiSelect" && refType !== "SingleSelect" && refType !== "LegacySingleSelect") return undefined;
    const { matcherType = refType === "MultiSelect" ? "contains" : "is" } = query.exps;
    if (matcherType !== "contains" && matcherType !== "is") return undefined;
    const ids = "zibIds" in query.exps ? query.exps.zibIds : "zibId" in query.exps ? [query.exps.zibId] : [];
    const options = (ids ?? []).filter((id) => !!id).map((id) => this.numberOf(id));
    const slot = this.numberOf(query.slotZibId);
    if (options.length === 0 || slot === 0) return undefined;
    // In a column that has got another type since, the condition holds for all rows.
    const fieldType = getZibCollection(this.index.knowledgeBaseId).findOne(query.slotZibId)?.[ZibFieldKeys.FIELD_TYPE];
    if (fieldType !== (refType === "MultiSelect" ? FieldType.MULTI_SELECT : FieldType.SINGLE_SELECT)) return undefined;
    const { graph } = this.index;
    const cells = options.flatMap((option) => graph.linkedZibs(option, LinkType.BACK_VALUE_REFERENCE));
    return given(
      cells.filter((cell) => slotOfPropertyChild(graph, cell) === slot).map((cell) => graph.forest.parent[cell]!),
    );
  }

  private referringTo(target: number): number[] {
    const { graph } = this.index;
    const named = new Set([target]);
    // What a name refers to counts for the texts that show it.
    for (const each of named) for (const zib of graph.linkedZibs(each, LinkType.BACK_KEY_REFERENCE)) named.add(zib);
    const inValues = [...named].flatMap((each) => graph.linkedZibs(each, LinkType.BACK_VALUE_REFERENCE));
    return [...[...named].slice(1), ...inValues];
  }

  private instancesOf(tag: number, isInherited: boolean): number[] {
    const { graph } = this.index;
    const found = new Set(graph.linkedZibs(tag, LinkType.TAGGED_WITH_THIS));
    if (isInherited)
      for (const zib of found) for (const next of graph.linkedZibs(zib, LinkType.TAGGED_WITH_THIS)) found.add(next);
    const powerup = graph.kind(tag).representsPowerup;
    return isBuiltInPowerupCode(powerup) ? [...found, ...this.index.zibsWithPowerup(powerup)] : [...found];
  }

  private withPowerup(code: string): number[] {
    if (isBuiltInPowerupCode(code)) return this.index.zibsWithPowerup(code);
    const { graph } = this.index;
    const tags = graph.zibsOfKind(powerupTests.get(code));
    return tags.flatMap((tag) => this.instancesOf(tag, false));
  }

  private everyZib(): number[] {
    const { zibs } = this.index.graph;
    return Array.from({ length: zibs.last }, (_, i) => i + 1).filter((zib) => zibs.isPresent(zib));
  }

  private numberOf(zibId: string | undefined): number {
    return (zibId && this.index.zibIdToNumberIdMapper.getNumberIdFromCache(zibId)) || 0;
  }
}

/** What a text must hold to match. */
export function soughtText(query: SearchQueryExpression): string | undefined {
  if (query.refType !== "Text" || !query.text?.trim()) return undefined;
  const { text, matcherType = "contains" } = query;
  return ["contains", "includes", "is", "startsWith", "endsWith"].includes(matcherType) ? text : undefined;
}

/** One test for each code, since the graph keeps the answers of a test by its identity. */
const powerupTests = new LazyKeyedMap<string, KindTest>((code) => (kind) => kind.representsPowerup === code);

const given = (zibs: readonly number[]): Source => ({ size: zibs.length, read: () => zibs });

const joined = (sources: readonly Source[]): Source => ({
  size: sources.reduce((sum, source) => sum + source.size, 0),
  read: async () => (await Promise.all(sources.map((source) => source.read()))).flatMap((zibs) => [...zibs]),
});

/** Nothing else says where the cards are. */
function asksForCardsOnly(query: SearchQuery): boolean {
  const conditions = outerNodes(query);
  const isPrimary = (node: SearchQuery) =>
    node.exp === "Expression" && !["ZibType", "IsDescendantOf", "InDocument"].includes(node.refType);
  return conditions.some((node) => node.exp === "GetCardInfo") && !conditions.some(isPrimary);
}

const outerNodes = (query: SearchQuery): readonly SearchQuery[] =>
  query.exp === "And" || query.exp === "Or" ? query.exps.flatMap(outerNodes) : [query];
