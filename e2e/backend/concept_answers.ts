/*
 * Offers lists of terms as files: a manifest names two files for each source, and these are made
 * from the terms when they are asked for. One is a Bloom filter, the other a text with words in
 * capitals. Manifest and filters take the same bloomSpec, because a reader with other numbers
 * would test the wrong bits.
 */
import { BloomFilter } from "#client/ai/concepts/index/bloom_filter.ts";
import type { Answers } from "./answers.ts";

const bloomSpec = { bitCount: 8192, hashCount: 4 };

/** The lists of terms that the site has, with some of biology and one of the medical encyclopedia. */
export function conceptAnswers(): Answers {
  const terms: Record<string, string[]> = {
    "biology-concepts": ["nucleus", "membrane"],
    "amboss-concepts": ["anemia"],
  };
  const sources = Object.keys(terms).map((name) => [name, { bloomFile: `${name}.bin`, uppercaseFile: `${name}.txt` }]);
  return {
    "GET /data/concept-indexes/manifest.json": () => ({
      body: { version: 1, bloomSpec, sources: Object.fromEntries(sources) },
    }),
    "GET /data/concept-indexes/:file"({ params }) {
      // "biology-concepts.bin" is split into the source and the kind. Whatever is not "txt" gets
      // the filter.
      const [name, kind] = params.file!.split(".") as [string, string];
      if (!terms[name]) return { refuse: "NOT_FOUND" };
      if (kind === "txt") return { body: Buffer.from("DNA\n"), headers: { "content-type": "text/plain" } };
      const filter = BloomFilter.createEmpty(bloomSpec);
      for (const term of terms[name]) filter.add(term);
      return { body: Buffer.from(filter.bytes), headers: { "content-type": "application/octet-stream" } };
    },
    "/amboss/get-definition": ({ body }) => ({
      body:
        body.concept.toLowerCase() === "anemia"
          ? { id: "a1", title: "Anemia", description: "Too few red blood cells.", media: [] }
          : null,
    }),
  };
}
