/** A longer list shows this many rows until all are asked for. */
export const SHORT_LIST_LENGTH = 5;

export function ShowAllButton({
  count,
  shown,
  onChange,
}: {
  count: number;
  shown: boolean;
  onChange: (shown: boolean) => void;
}) {
  if (count <= SHORT_LIST_LENGTH) return null;
  return (
    <button type="button" className="row more" onClick={() => onChange(!shown)}>
      <span className="label">{shown ? '收起显示' : '展开显示'}</span>
    </button>
  );
}
