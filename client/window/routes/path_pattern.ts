import { decodeUri } from "#libs/shared/decode_uri.ts";
import type { RouteParams } from "./route_table.ts";

/** The address of a route with places for parameters, such as "/decks/:id". */
export class PathPattern {
  private readonly segments: string[];

  constructor(pattern: string) {
    this.segments = segmentsOf(pattern);
  }

  /** The parameters that the path gives, or nothing when it is none of this pattern. */
  match(path: string): RouteParams | undefined {
    const given = segmentsOf(path);
    if (given.length > this.segments.length) return undefined;
    const params: RouteParams = {};
    for (const [i, segment] of this.segments.entries()) {
      const { name, isOptional } = parameterOf(segment);
      if (given[i] === undefined) {
        if (!isOptional) return undefined;
      } else if (name) params[name] = decodeUri(given[i]);
      else if (given[i] !== segment) return undefined;
    }
    return params;
  }

  /** Parameters without a place in the path are left out. */
  build(params: RouteParams): string {
    const segments: string[] = [];
    for (const segment of this.segments) {
      const { name, isOptional } = parameterOf(segment);
      const value = name ? params[name] : segment;
      if (value) segments.push(name ? encodeURIComponent(value) : value);
      else if (isOptional) break;
      else throw new Error(`The address /${this.segments.join("/")} needs "${name}"`);
    }
    return `/${segments.join("/")}`;
  }
}

function segmentsOf(path: string): string[] {
  return path.split("/").filter((segment) => segment !== "");
}

function parameterOf(segment: string): { name?: string; isOptional: boolean } {
  if (!segment.startsWith(":")) return { isOptional: false };
  const isOptional = segment.endsWith("?");
  return { name: segment.slice(1, isOptional ? -1 : undefined), isOptional };
}
