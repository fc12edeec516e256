/*
 * Builds sample file contents in memory and writes nothing to disk. Two of the exports map
 * relative paths to contents, where a string is text and a byte array holds the exact bytes, so
 * whoever writes them out must not decode the bytes. The longer contents are also constants of
 * their own, so a test can compare against the same value that went into the map. The big log is a
 * function, so its text takes up memory only once a test asks for it.
 */
import { drawPicture } from '../../host/agents/practice/drawPicture.ts'

/* Test files with names, encodings and languages that occur in real projects and often cause errors. */

type Files = Record<string, string | Uint8Array>

/**
 * Encodes each character as one byte, so `ö` becomes F6, which isn't valid UTF-8 before a plain
 * letter. The text must stay within U+00FF, because Latin-1 has no byte for anything above it.
 */
const latin1 = (text: string) => Buffer.from(text, 'latin1')

export const PICTURE = Buffer.from(drawPicture(240, 135, 25).data, 'base64')

/** A file name in decomposed Unicode, as macOS writes it: each umlaut is a letter followed by its dots. */
export const DECOMPOSED = 'docs/Gebäck für Gäste.md'.normalize('NFD')

/**
 * The backslashes keep backticks and `${` in the text instead of ending the string or inserting a
 * value. The file therefore contains `Product #${params.id}` literally.
 */
export const PAGE = `import type { Product } from '../products.ts'

type Props<T extends Product = Product> = { params: { id: string }; related: Array<T> }

export function ProductPage<T extends Product>({ params, related }: Props<T>) {
  return (
    <main title={\`Product #\${params.id}\`}>
      {related.map(({ id, name }) => (
        <a key={id} href={\`/products/\${encodeURIComponent(id)}?from=\${params.id}&amp;tab=1\`}>
          {name}
        </a>
      ))}
    </main>
  )
}
`

/**
 * The link to Gebäck writes `ä` as `%C3%A4`, the composed letter, while `DECOMPOSED` has an `a`
 * followed by a combining mark. The decoded link and the file name only compare equal after both
 * are normalized to the same form.
 */
export const OVERVIEW = `# Überblick

Größen, Maße und Öffnungszeiten: siehe [Öffnungszeiten](hours.md) und [Gebäck](Geb%C3%A4ck%20f%C3%BCr%20G%C3%A4ste.md).

<p align="center"><img src="../public/copy%20(1).png" width="64" alt="Brot"></p>

| Brot | 面包 | خبز |
| :-- | :-: | --: |
| Roggen | 黑麦 | الجاودار |
`

export const DELIVERIES = 'day;harbour;crates\r\nTuesday;North Quay;12\r\nFriday;Old Ferry;7\r\n'

/**
 * Brackets, spaces, `&` and parentheses in these paths have a meaning in globs, shells or URLs, so
 * code that uses a path there must escape it. The price list and the picture are bytes, the others
 * are strings.
 */
export const ROUGH_FILES: Files = {
  Makefile: '.PHONY: all\nall: $(wildcard tools/*.c)\n\t@echo "$$HOME: $^"\n',
  'src/pages/[id].tsx': PAGE,
  'docs/Überblick.md': OVERVIEW,
  [DECOMPOSED]: '# Gebäck für Gäste\n\nBrezel, Hörnchen, Streuselkuchen.\n',
  'docs/deliveries.csv': DELIVERIES,
  'docs/prices 2019.txt': latin1('Brötchen   0,35 £\nRüblikuchen 2,80 £\n'),
  '_drafts/summer & winter.md': '# Summer & winter\n\n<!-- Robin writes this. -->\n',
  'public/logo (dark).png': PICTURE,
}

/**
 * The strings have single or double quotes because some contents contain `${`, as in `${loaf%.*}`.
 * A template literal would try to evaluate that. Each extension occurs once, and the Dockerfile
 * has none, so its language can only be told from its name or content.
 */
export const TOOLS: Files = {
  'tools/Dockerfile': 'FROM node:24-slim AS build\nWORKDIR /app\nCOPY . .\nRUN npm ci && npm run build\n',
  'tools/Label.java':
    'import java.util.*;\n\nrecord Label<T extends Comparable<T>>(T text) {\n  Map<String, List<T>> byDay() { return Map.of("today", List.of(text)); }\n}\n',
  'tools/Oven.kt': 'data class Oven(val degrees: Int?)\n\nfun Oven.isHot() = (degrees ?: 0) > 200\n',
  'tools/Scale.cs':
    'namespace Bakery;\n\npublic sealed class Scale\n{\n    public decimal? Weigh(string loaf) => loaf switch { "rye" => 1.2m, _ => null };\n}\n',
  'tools/Timer.swift':
    'import Foundation\n\nlet ends = Date().addingTimeInterval(45 * 60)\nprint("\\(ends)")\n',
  'tools/bake.sh': '#!/usr/bin/env bash\nset -euo pipefail\nfor loaf in "$@"; do echo "${loaf%.*}"; done\n',
  'tools/crumbs.rs':
    "fn count<'a>(crumbs: &'a [&str]) -> Option<&'a str> {\n    crumbs.iter().copied().max_by_key(|crumb| crumb.len())\n}\n",
  'tools/deploy.yaml': 'on: { push: { tags: ["v*"] } }\nenv:\n  TOKEN: ${{ secrets.TOKEN }}\n',
  'tools/dough.hs': 'rise :: Int -> [Double] -> [Double]\nrise n = take n . iterate (* 1.5) . head\n',
  'tools/flour.go':
    'package main\n\nfunc mix[K comparable, V any](into map[K]V, from map[K]V) {\n\tfor k, v := range from {\n\t\tinto[k] = v\n\t}\n}\n',
  'tools/grid.scss':
    '$gap: 0.5rem;\n\n.shop {\n  &__product:not(:last-child) { margin-bottom: $gap * 2; }\n}\n',
  'tools/knead.lua':
    'local function knead(dough, ...)\n  return select("#", ...) > 0 and dough .. ... or dough\nend\n',
  'tools/labels.rb': 'LABELS = %w[rye spelt].to_h { |name| [name.to_sym, "#{name}: fresh"] }.freeze\n',
  'tools/main.c':
    '#include <stdio.h>\n\nint main(int argc, char **argv) {\n  while (*++argv) printf("%s\\n", *argv);\n  return argc < 2;\n}\n',
  'tools/orders.sql':
    "SELECT o.id, count(*) AS loaves\nFROM orders o JOIN lines l USING (id)\nWHERE o.day >= '2024-01-01'\nGROUP BY 1;\n",
  'tools/pool.hpp':
    '#pragma once\n#include <vector>\n\ntemplate <typename T>\nclass Pool {\n  std::vector<T *> free_;\n};\n',
  'tools/receipt.php':
    '<?php\nfunction total(array $lines): float { return array_sum(array_column($lines, "price")); }\n',
  'tools/receipt.vue':
    '<script setup lang="ts">\ndefineProps<{ total: number }>()\n</script>\n\n<template><b>{{ total }}</b></template>\n',
  'tools/settings.toml': '[oven]\ndegrees = 230\nloaves = ["rye", "spelt"]\n',
  'tools/shop.html':
    '<!doctype html>\n<title>Bakery &amp; café</title>\n<button onclick="buy()">Buy</button>\n',
  'tools/shop.proto': 'syntax = "proto3";\n\nmessage Order {\n  repeated string loaves = 1;\n}\n',
  'tools/weigh.py':
    'def weigh(*loaves: str, **units: float) -> dict[str, float]:\n    return {loaf: units.get(loaf, 1.0) for loaf in loaves}\n',
}

/** Returns a log file of five megabytes. */
export function longLog(): string {
  const line = (number: number) => {
    // The step of 7919 milliseconds gives each line its own time, in rising order. The last line,
    // number 41,999, is at 2024-01-04T20:23:10.081Z.
    const at = new Date(Date.UTC(2024, 0, 1) + number * 7919).toISOString()
    return `${at} INFO  orders.Checkout<Order> [worker-${number % 8}] order=${number * 31} total=${(number * 17) % 9000} path=C:\\shop\\orders\\${number}.json\n`
  }
  // A line has about 120 characters, and 42,000 of them make the five megabytes. The numbers are
  // derived from the index, so each call returns the same text.
  return Array.from({ length: 42_000 }, (_, number) => line(number)).join('')
}
