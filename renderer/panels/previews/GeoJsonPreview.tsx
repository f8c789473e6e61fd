/*
 * Summarises a GeoJSON text as counts, facts and a list of its attribute fields, with a button
 * that swaps the summary for the source. Both views come from the same content, but the summary
 * parses all of it while the source shows only its beginning. A text that yields no summary is
 * shown as source alone.
 */
import { MapTrifoldIcon } from '@phosphor-icons/react';
import { useMemo, useState } from 'react';
import { TextButton } from '../../kit/kit.ts';
import { Counts, Facts } from '../pieces/pieces.ts';
import { CutNotice } from './CutNotice.tsx';
import { type GeoJsonSummary, summarizeGeoJson } from './geojson-summary.ts';
import { PlainText } from './PlainText.tsx';
import { MAX_PREVIEW_CHARACTERS } from './preview-text.ts';

/**
 * The feature count covers the whole file, while geometry types and fields come from its first
 * 2,000 features and the fields stop at 24. A file with 30 fields therefore shows 24 here.
 */
function Overview({ dataType, featureCount, geometryTypes, fields, coordinateReference }: GeoJsonSummary) {
  return (
    <>
      <Counts
        counts={[
          { label: '要素', value: featureCount },
          { label: '几何类型', value: geometryTypes.length },
          { label: '属性字段', value: fields.length },
        ]}
      />
      <Facts
        rows={[
          { label: '数据类型', value: dataType },
          { label: '坐标参考', value: coordinateReference },
          { label: '几何类型', value: geometryTypes.join('、') || '未发现' },
        ]}
      />
      <section className="preview-section">
        <h3>属性字段</h3>
        <ul className="field-chips">
          {fields.map((field) => (
            <li key={field}>{field}</li>
          ))}
        </ul>
        {fields.length === 0 && <p className="hint">未发现属性字段</p>}
      </section>
    </>
  );
}

export function GeoJsonPreview({ content }: { content: string }) {
  const [isSourceShown, setSourceShown] = useState(false);
  // Memoised so that switching between the two views does not parse the file again.
  const summary = useMemo(() => summarizeGeoJson(content), [content]);
  const source = (
    <>
      <PlainText text={content.slice(0, MAX_PREVIEW_CHARACTERS)} />
      <CutNotice content={content} />
    </>
  );
  // Stands after the hooks, which have to run in the same order on each render. Without a summary
  // there is nothing to switch to, so the heading and its button are left out.
  if (!summary) return source;
  return (
    <>
      <div className="file-heading">
        <MapTrifoldIcon className="icon file" weight="duotone" />
        <p>
          <strong>空间矢量数据</strong>
          <small className="clip">GeoJSON · 基于实际文件内容统计</small>
        </p>
        <TextButton onClick={() => setSourceShown(!isSourceShown)}>
          {isSourceShown ? '查看概览' : '查看源码'}
        </TextButton>
      </div>
      {isSourceShown ? source : <Overview {...summary} />}
    </>
  );
}
