import { Button } from "../../parts/Button";
import { NetworkSign } from "../../parts/NetworkSign";
import { Card, Entry } from "../../parts/Page";
import { t } from "../../texts";
import css from "./channels.module.css";
import { type Way, takes } from "./ways";

/** Services that can be connected, each with the effort that it takes. */
export const WayList = ({ ways, onConnect }: { ways: readonly Way[]; onConnect: (way: Way) => void }) => (
  <div className={css.ways}>
    {ways.map((way) => (
      <Card key={way.id}>
        <Entry leading={<NetworkSign name={way.platforms[0] ?? way.id} />} title={way.name} detail={takes(way)}>
          <Button size="small" aria-label={t("Connect {0}", "Připojit {0}", way.name)} onPress={() => onConnect(way)}>
            {t("Connect", "Připojit")}
          </Button>
        </Entry>
      </Card>
    ))}
  </div>
);
